import {
  BufferGeometry,
  DoubleSide,
  Float32BufferAttribute,
  type Group,
  Mesh,
  type MeshPhongMaterial,
  MeshStandardMaterial,
  Points,
} from 'three'
import { OBJLoader } from 'three/addons/loaders/OBJLoader.js'
import { STLLoader } from 'three/addons/loaders/STLLoader.js'
import type { MeshDocument } from '../../shell/types'
import type { StepWorkerReply, StepWorkerRequest } from './model/mesh-import'
import { limitTriangles, trianglesOf } from './model/mesh-limit'
import { mountModel, noGeometry } from './model/model-scene'
import type { RichView } from './rich-view'

const baseColour = '#83A8BF'

/** Shows a model from its file. CAD files are turned into triangles first. */
export async function showModelFile(view: RichView, bytes: Uint8Array<ArrayBuffer>, format: string) {
  if (format === 'obj') mountModel(view, [objModel(bytes)])
  else if (format === 'stl') mountModel(view, [new Mesh(stlGeometry(bytes.buffer), baseMaterial())])
  else showMeshes(view, await tessellate({ format, bytes: bytes.buffer }, view.signal))
}

export function showMeshes(view: RichView, model: MeshDocument): void {
  limitTriangles(trianglesOf(model))
  const parts = model.meshes.map(({ name, color, attributes: { position, normal }, index }) => {
    const geometry = new BufferGeometry()
    geometry.setAttribute('position', new Float32BufferAttribute(position.array, 3))
    geometry.setIndex(index.array)
    if (normal) geometry.setAttribute('normal', new Float32BufferAttribute(normal.array, 3))
    else geometry.computeVertexNormals()
    const mesh = new Mesh(geometry, baseMaterial())
    if (color) mesh.material.color.fromArray(color)
    mesh.name = name || '零件'
    return mesh
  })
  mountModel(view, parts)
}

/** The colours of an OBJ stand in another file. Without it the loader paints all white, like the light ground. */
function objModel(file: Uint8Array): Group {
  const model = new OBJLoader().parse(new TextDecoder().decode(file))
  if (model.children.every(part => part instanceof Points)) throw new Error(noGeometry) // dots too small to be seen
  for (const material of (model.children as Mesh[]).flatMap(part => part.material) as MeshPhongMaterial[]) {
    if (!material.vertexColors) material.color.set(baseColour)
    material.side = DoubleSide
  }
  return model
}

function stlGeometry(file: ArrayBuffer): BufferGeometry {
  try {
    const geometry = new STLLoader().parse(file)
    geometry.computeVertexNormals() // many programs write zeros, which would be drawn black
    return geometry
  } catch (cause) {
    // The loader has no words of its own: it reads past the end of a file that is cut off.
    throw new Error('模型无法解析或没有几何体', { cause })
  }
}

/** Both sides of a face are drawn: CAD files hold open surfaces. */
const baseMaterial = () =>
  new MeshStandardMaterial({ color: baseColour, roughness: 0.55, metalness: 0.15, side: DoubleSide })

/** The worker lives for this one file. */
async function tessellate(request: StepWorkerRequest, signal: AbortSignal): Promise<MeshDocument> {
  const worker = new Worker(new URL('./model/step.worker.ts', import.meta.url), { type: 'module' })
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await new Promise((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message))
      timer = setTimeout(() => fail('模型解析超过 120 秒，请在桌面端打开'), 120_000)
      signal.addEventListener('abort', () => fail('已关闭模型'))
      worker.addEventListener('error', event => {
        event.preventDefault() // it is told in the status line
        fail('模型组件无法加载或文件无法解析')
      })
      worker.addEventListener('message', ({ data }: MessageEvent<StepWorkerReply>) =>
        'error' in data ? fail(data.error) : resolve(data.result),
      )
      worker.postMessage(request, [request.bytes])
    })
  } finally {
    clearTimeout(timer)
    worker.terminate()
  }
}
