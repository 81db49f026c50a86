import './runtime.css'

/** Header and run controls of the open conversation. */
export function initRuntime(): void {}
