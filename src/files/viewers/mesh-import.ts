import occt from 'occt-import-js'
import type { MeshDocument } from '../../shell/types'
import { limitTriangles, trianglesOf } from './mesh-limit'

export interface StepWorkerRequest {
  format: string
  bytes: ArrayBuffer
}

export type StepWorkerReply = { result: MeshDocument } | { error: string }

/** Turns a CAD file into triangles, the same on the phone and on the host. `wasm` is where the importer's binary lies. */
export async function importMeshes(bytes: Uint8Array, format: string, wasm: string): Promise<MeshDocument> {
  const silent = () => {}
  const importer = await occt({ locateFile: () => wasm, print: silent, printErr: silent })
  const reader = format === 'brep' ? 'ReadBrepFile' : /^ige?s$/.test(format) ? 'ReadIgesFile' : 'ReadStepFile'
  const { success, meshes } = importer[reader](bytes, {
    linearUnit: 'millimeter',
    linearDeflectionType: 'bounding_box_ratio',
    linearDeflection: 0.003,
    angularDeflection: 0.5,
  })
  if (!success || !meshes?.length) throw new Error('模型无法解析或没有几何体')
  limitTriangles(trianglesOf({ meshes }))
  return { meshes }
}
