import { type Answers, Refusal } from './world'

export const projectAnswers: Answers = {
  'GET /projects': (world, { query }) =>
    world.projects.filter(({ archived }) => !archived || query.get('include_archived') === 'true'),

  'GET /projects/:id/claude-agents': (world, { params }) => {
    if (!world.projects.some(({ id }) => id === params.id)) throw new Refusal(404, '项目不存在')
    return { agents: [{ name: 'code-reviewer' }, { name: 'test-writer' }, { name: 'release-manager' }] }
  },
}
