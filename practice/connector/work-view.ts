import { type Answers, Refusal, sessionOf } from './world'

/** Where a terminal finds the agent of a session. The machine shows what it sees there. */
export const workViewAnswers: Answers = {
  'POST /sessions/:sid/terminal': (world, { params, body }) => {
    const { id, thread_id, tmux_alive } = sessionOf(world, params.sid).state
    if (world.cli === 'none') throw new Refusal(409, '这里的会话是编出来的，真实的 shell 里没有它的 CLI')
    if (body.expected_thread_id !== thread_id) throw new Refusal(409, '会话线程已变化，请刷新后重试')
    if (!tmux_alive) throw new Refusal(409, '会话进程已停止，请先恢复连接')
    if (world.cli === 'windows') return { kind: 'windows-cli', session_id: id, thread_id }
    return { tmux_name: `vantle-ui-${id}` }
  },
}
