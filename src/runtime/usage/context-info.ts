import type { TokenUsage } from '../../shell/types'

/** How full the agent's context is. Without the size of its window there is no percentage. */
export function contextInfo(usage: TokenUsage | null) {
  const windowSize = Number(usage?.modelContextWindow) || 0
  const used = Number(usage?.last?.totalTokens) || 0
  const percent = windowSize ? Math.max(0, Math.min(100, Math.round((used * 100) / windowSize))) : null
  return { windowSize, used, percent }
}
