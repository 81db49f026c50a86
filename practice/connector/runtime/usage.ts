/*
 * Computes usage figures from a session's token counters and the world's clock. The context call
 * returns tokenUsage, which is brief for agents other than 'claude'; native-usage prices the total
 * by model and adds the account's limits. Both take their limit windows from limitWindows, so the
 * two views agree on utilization and reset times.
 */
import type { TokenUsage } from '../../../src/shell/types'
import { type Answers, type HostSession, sessionOf, type World } from '../world'

// What a session has used, and what its account may still use.

const contextWindow = 272_000
const hour = 3_600

export const usageAnswers: Answers = {
  'POST /sessions/:sid/context': (world, { params }) => ({
    tokenUsage: tokenUsage(world, sessionOf(world, params.sid)),
  }),

  'POST /sessions/:sid/native-usage': (world, { params }) => {
    const { total } = sessionOf(world, params.sid).tokens
    // A total of 1,000,000 tokens is split into 850,000 at 30 dollars per million, which is 25.50,
    // and 150,000 at 3, which is 0.45. The session then costs 25.95.
    const models = [modelUsage('claude-large', total * 0.85, 30), modelUsage('claude-small', total * 0.15, 3)]
    const costUsd = models.reduce((sum, model) => sum + model.costUsd, 0)
    // This reply carries reset times as ISO strings, whereas tokenUsage passes them on as seconds.
    const windows = limitWindows(world).map(window => ({
      ...window,
      resetsAt: new Date(window.resetsAt * 1_000).toISOString(),
    }))
    return {
      subscription: '团队版',
      session: {
        costUsd,
        apiDurationMs: total * 9,
        durationMs: total * 31,
        linesAdded: 214,
        linesRemoved: 87,
      },
      models,
      modelsTruncated: false,
      rateLimitsAvailable: true,
      windows: [...windows, { name: '7 天 · claude-small', utilization: null, resetsAt: null }],
      windowsTruncated: false,
      extraUsage: {
        enabled: true,
        utilization: 24.7,
        currency: 'USD',
        usedCredits: 1_235,
        monthlyLimit: 5_000,
      },
    }
  },
}

/** Claude Code tells much more of it than Codex. */
export function tokenUsage(world: World, { tokens, state, runtime }: HostSession): TokenUsage {
  const counts = {
    modelContextWindow: contextWindow,
    last: { totalTokens: tokens.context },
    total: { totalTokens: tokens.total },
  }
  if (state.agent !== 'claude') return counts
  // Without a window in the settings, the model's 272,000 applies, and the compaction threshold
  // below comes to 250,240.
  const { autoCompact, window, fast } = runtime.settings
  const receivedAt = world.now() / 1_000
  const windows = limitWindows(world)
  // The shares add up to 1. Each product is rounded by itself, so the parts may differ from the
  // context total by a token or so.
  const shares = { 系统提示词: 0.08, 工具定义: 0.17, 记忆文件: 0.05, 对话消息: 0.7 }
  return {
    ...counts,
    breakdown: Object.entries(shares).map(([name, share]) => ({
      name,
      tokens: Math.round(share * tokens.context),
    })),
    rateLimit: {
      ...windows[0],
      status: 'allowed_warning',
      windows: windows.slice(1),
      overageEnabled: true,
      receivedAt,
    },
    autoCompact: {
      enabled: autoCompact,
      threshold: Math.round(0.92 * (window ?? contextWindow)),
      effectiveWindow: window ?? contextWindow,
      enforced: true,
      source: window ? 'settings' : 'model-default',
      receivedAt,
    },
    fastMode: { state: fast ? 'on' : 'off', receivedAt },
  }
}

function limitWindows(world: World) {
  // Rounding down to the full hour keeps the reset times steady between calls. At 10:20 the first
  // window resets at 12:00, and still does at 10:59.
  const fullHour = Math.floor(world.now() / 1_000 / hour) * hour
  return [
    { name: '5 小时', utilization: 82.5, resetsAt: fullHour + 2 * hour },
    { name: '7 天', utilization: 41, resetsAt: fullHour + 76 * hour },
  ]
}

function modelUsage(name: string, tokens: number, dollarsPerMillion: number) {
  // Input, output, cache read and cache creation shares add up to 1. The cost uses the unrounded
  // token count.
  const share = (part: number) => Math.round(part * tokens)
  return {
    name,
    costUsd: (tokens * dollarsPerMillion) / 1e6,
    inputTokens: share(0.2),
    outputTokens: share(0.25),
    thinkingTokens: name === 'claude-large' ? share(0.1) : undefined,
    cacheReadInputTokens: share(0.45),
    cacheCreationInputTokens: share(0.1),
    webSearchRequests: 0,
    contextWindow,
    maxOutputTokens: 64_000,
    costBasis: 'list',
  }
}
