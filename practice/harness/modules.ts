import type { Hooks } from '../../src/shell/hooks'
import type { Frame } from './frame'

// For a test that calls into the app as another room would, or puts a door of its own in that room's place.

/** The app's own instance of a module, by its path from the project's root: '/src/navigation/pages.ts'. */
export function moduleOf<M>(app: Frame, path: string): Promise<M> {
  return (app.window as unknown as { probedImport(path: string): Promise<M> }).probedImport(path)
}

export async function provideDoors(app: Frame, doors: Partial<Hooks>): Promise<void> {
  const { provide } = await moduleOf<typeof import('../../src/shell/hooks')>(app, '/src/shell/hooks.ts')
  provide(doors)
}
