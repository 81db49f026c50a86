import type { Frame } from './frame'

// For a test that calls into the app as another room would.

/** The app's own instance of a module, by its path from the project's root: '/src/navigation/pages.ts'. */
export function moduleOf<M>(app: Frame, path: string): Promise<M> {
  return (app.window as unknown as { probedImport(path: string): Promise<M> }).probedImport(path)
}
