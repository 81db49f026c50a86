import type { Shape3d } from '../../model/shape/shape-3d'

/** How the bevel of a text is lit. */
export interface TextBevel {
  widthEmu: number
  heightEmu: number
  /** Height of the surface, 0 to 1, at nine places from the outer edge of the bevel to its inner end. */
  profile: number[]
  /** Where the light comes from. */
  azimuthDeg: number
  elevationDeg: number
  /** Strength of light and shade, at most 1. */
  contrast: number
  /** How much the height is exaggerated when it becomes the surface that is lit. */
  relief: number
  specular: { constant: number; exponent: number } | null
}

const defaultBevelEmu = 76200

const lightDirectionAzimuths = new Map([
  ['r', 0],
  ['br', 45],
  ['b', 90],
  ['bl', 135],
  ['l', 180],
  ['tl', 225],
  ['t', 270],
  ['tr', 315],
])

interface Material {
  contrastScale: number
  specular: TextBevel['specular']
}

const plastic: Material = { contrastScale: 1, specular: { constant: 0.6, exponent: 20 } }
const metal: Material = { contrastScale: 1.2, specular: { constant: 0.9, exponent: 12 } }
const matte: Material = { contrastScale: 1, specular: null }

const bevelMaterials = new Map<string, Material>([
  ['plastic', plastic],
  ['legacyPlastic', plastic],
  ['metal', metal],
  ['legacyMetal', metal],
  ['softmetal', { contrastScale: 1.1, specular: { constant: 0.6, exponent: 8 } }],
  ['clear', { contrastScale: 0.9, specular: { constant: 0.8, exponent: 30 } }],
  ['softEdge', { contrastScale: 0.9, specular: { constant: 0.25, exponent: 10 } }],
  ['powder', { contrastScale: 0.8, specular: null }],
  ['translucentPowder', { contrastScale: 0.7, specular: null }],
  ['flat', { contrastScale: 0, specular: null }],
])

/** Height of each bevel at `t` of the way from its outer edge to its inner end. */
const bevelCurves = new Map<string, (t: number) => number>([
  ['circle', t => Math.sqrt(1 - (1 - t) ** 2)],
  ['relaxedInset', t => t * t * (3 - 2 * t)],
  ['slope', t => t ** 1.5],
  ['cross', t => (t < 0.5 ? 2 * t : 1 - Math.sin((t - 0.5) * 2 * Math.PI) / 3)],
  ['angle', t => t],
  ['softRound', t => Math.sin((t * Math.PI) / 2)],
  ['convex', t => 1 - (1 - t) ** 3],
  ['coolSlant', t => (t < 0.75 ? t * 0.8 : 0.6 + (t - 0.75) * 1.6)],
  ['divot', t => (t < 0.5 ? Math.sin(t * Math.PI) : 1 - 0.5 * Math.sin((t - 0.5) * 2 * Math.PI))],
  ['riblet', t => t + Math.sin(t * 4 * Math.PI) / 8],
  ['hardEdge', t => Math.min(1, t * 4)],
  ['artDeco', t => Math.ceil(t * 3) / 3],
])

/** The lighting of a text body or of a table cell's text; null where no bevel shows. */
export function buildTextBevel(shape3d: Shape3d | null): TextBevel | null {
  const bevel = shape3d?.bevelTop
  if (!bevel) return null
  const widthEmu = bevel.widthEmu ?? defaultBevelEmu
  const heightEmu = bevel.heightEmu ?? defaultBevelEmu
  if (!(widthEmu > 0 && heightEmu > 0)) return null

  const rig = shape3d.scene?.lightRig ?? { type: 'threePt', direction: 't' }
  const lighting = rigLighting(rig.type)
  const material = bevelMaterials.get(shape3d.material ?? '') ?? matte
  if (!lighting || !material.contrastScale) return null

  const curve = bevelCurves.get(bevel.preset ?? 'circle') ?? bevelCurves.get('circle')!
  const revolution = shape3d.scene?.lightRig.rotation?.revolutionDeg ?? 0
  return {
    widthEmu,
    heightEmu,
    profile: Array.from({ length: 9 }, (_, k) => Math.min(1, Math.max(0, curve(k / 8)))),
    azimuthDeg: ((lightDirectionAzimuths.get(rig.direction) ?? 270) + revolution) % 360,
    elevationDeg: lighting.elevationDeg,
    contrast: Math.min(1, lighting.contrast * material.contrastScale),
    relief: 2.5,
    specular: material.specular,
  }
}

function rigLighting(type: string): { elevationDeg: number; contrast: number } | null {
  if (type === 'flat' || type.startsWith('legacyFlat')) return null
  if (type === 'harsh' || type === 'contrasting' || type.startsWith('legacyHarsh')) {
    return { elevationDeg: 30, contrast: 0.65 }
  }
  if (['soft', 'flood', 'brightRoom', 'glow'].includes(type)) return { elevationDeg: 45, contrast: 0.55 }
  return { elevationDeg: 38, contrast: 0.65 }
}
