import {
  Box3,
  Color,
  DirectionalLight,
  Group,
  HemisphereLight,
  MathUtils,
  type Mesh,
  type MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'
import { isDark } from '../../../shell/host'
import type { RichView } from '../rich-view'
import { limitTriangles } from './mesh-limit'

/** The largest extent of every model, in the scene's units. */
const extent = 4
const fitMargin = 1.12

export const noGeometry = '模型没有可显示的几何体'

/**
 * Puts the parts of a model into a lit scene that the user can turn. It is drawn only when something changes.
 */
export function mountModel(view: RichView, parts: Object3D[]): void {
  view.signal.throwIfAborted()
  const model = new Group()
  for (const part of parts) model.add(part)
  const meshes = model.getObjectsByProperty('isMesh', true) as Mesh[]
  const corners = meshes.map(({ geometry }) => (geometry.index ?? geometry.attributes.position)?.count ?? 0)
  limitTriangles(corners.reduce((sum, count) => sum + count, 0) / 3)
  const radius = centre(model)

  // Nothing above holds on to the graphics card: a model that is refused leaves nothing to give back.
  const renderer = webGlRenderer()
  renderer.setPixelRatio(Math.min(devicePixelRatio, 2))
  const scene = litScene().add(model)
  const camera = new PerspectiveCamera(40, 1, 0.01, 10_000)
  const materials = meshes.flatMap(mesh => mesh.material) as MeshStandardMaterial[]
  view.content.replaceChildren(renderer.domElement)
  const controls = new OrbitControls(camera, renderer.domElement)
  const draw = () => renderer.render(scene, camera)

  function fitView(): void {
    const vertical = MathUtils.degToRad(camera.fov)
    const horizontal = 2 * Math.atan(Math.tan(vertical / 2) * camera.aspect)
    camera.position
      .set(6, 4, 7)
      .setLength((radius / Math.sin(Math.min(vertical, horizontal) / 2)) * fitMargin)
    controls.target.set(0, 0, 0)
    if (!controls.update()) draw() // else its change has drawn
  }

  function wire(enabled: boolean): void {
    for (const material of materials) material.wireframe = enabled
    draw()
  }

  // It also reports the first size.
  const sizes = new ResizeObserver(() => {
    const [width, height] = [Math.max(1, view.content.clientWidth), Math.max(1, view.content.clientHeight)]
    renderer.setSize(width, height)
    camera.aspect = width / height
    camera.updateProjectionMatrix()
    fitView()
  })
  sizes.observe(view.content)
  controls.addEventListener('change', draw)
  renderer.domElement.addEventListener('webglcontextrestored', draw, { signal: view.signal })

  view.signal.addEventListener('abort', () => {
    sizes.disconnect()
    controls.dispose()
    for (const { geometry } of meshes) geometry.dispose()
    for (const material of materials) material.dispose()
    renderer.dispose()
    renderer.forceContextLoss() // a page has only a few, and collects them late
  })
  view.update({ status: '', layout: 'model-content', model: { fit: fitView, wire } })
}

function webGlRenderer(): WebGLRenderer {
  try {
    return new WebGLRenderer({ antialias: true, preserveDrawingBuffer: true })
  } catch (cause) {
    throw new Error('这台设备无法显示 3D 模型，请换一台打开', { cause })
  }
}

/** Brings a model to the origin and to the common size. Gives the radius of the sphere around it. */
function centre(model: Group): number {
  const box = new Box3().setFromObject(model)
  const size = box.getSize(new Vector3())
  if (box.isEmpty() || !Number.isFinite(size.length())) throw new Error(noGeometry)
  const scale = extent / Math.max(size.x, size.y, size.z, 1e-9)
  model.scale.setScalar(scale)
  model.position.copy(box.getCenter(new Vector3()).multiplyScalar(-scale))
  return (size.length() * scale) / 2
}

function litScene(): Scene {
  const scene = new Scene()
  scene.background = new Color(isDark() ? '#171B20' : '#F3F5F8')
  const sun = new DirectionalLight('#FFFFFF', 3)
  sun.position.set(4, 8, 6)
  return scene.add(new HemisphereLight('#FFFFFF', '#586679', 2.6), sun)
}
