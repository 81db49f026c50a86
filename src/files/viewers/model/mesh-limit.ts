import type { MeshDocument } from '../../../shell/types'

/** Refuses a model that a phone could not turn. */
export function limitTriangles(count: number): void {
  if (count > 1_500_000) throw new Error('模型网格过大，请在桌面端打开')
}

export function trianglesOf({ meshes }: MeshDocument): number {
  return meshes.reduce((sum, mesh) => sum + mesh.index.array.length / 3, 0)
}
