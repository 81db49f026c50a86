/**
 * Types the importer as a promise of three readers with one signature; meshes are optional beside
 * `success`, so callers have to check both.
 */
declare module 'occt-import-js' {
  interface Settings {
    linearUnit: 'millimeter'
    linearDeflectionType: 'bounding_box_ratio'
    linearDeflection: number
    angularDeflection: number
  }
  type Meshes = Partial<import('../../../shell/types').MeshDocument>
  type Read = (bytes: Uint8Array, settings: Settings) => Meshes & { success: boolean }

  export default function occt(options: {
    locateFile(): string
    print(): void
    printErr(): void
  }): Promise<Record<'ReadStepFile' | 'ReadIgesFile' | 'ReadBrepFile', Read>>
}
