/** A project that an agent knows by itself, or a folder that its threads ran in. */
export interface AgentProject {
  /** "cwd:<path>" for a bare folder. */
  id: string
  name: string
  roots?: string[]
  source?: string
  /** The agent's own id for it. */
  nativeId?: string
  /** The app's projects that are registered for it. */
  projectIds?: string[]
  threads?: { id: string }[]
}
