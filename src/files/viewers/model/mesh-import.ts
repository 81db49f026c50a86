import occt from 'occt-import-js'
import type { MeshDocument } from '../../../shell/types'
import { limitTriangles, trianglesOf } from './mesh-limit'

export interface StepWorkerRequest {
  format: string
  bytes: ArrayBuffer
}

export type StepWorkerReply = { result: MeshDocument } | { error: string }

type Importer = Awaited<ReturnType<typeof occt>>

/** `wasm` is where the importer's binary lies. Left to itself, it would write to standard output. */
export function loadImporter(wasm: string): Promise<Importer> {
  const silent = () => {}
  return occt({ locateFile: () => wasm, print: silent, printErr: silent })
}

/** Turns a CAD file into triangles, the same on the phone and on the host. */
export function importMeshes(importer: Importer, bytes: Uint8Array, format: string): MeshDocument {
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
