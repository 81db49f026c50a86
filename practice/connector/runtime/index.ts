import type { Answers } from '../world'
import { commandAnswers } from './commands'
import { planAnswers } from './plan'
import { rewindAnswers } from './rewinds'
import { sideQuestionAnswers } from './side-questions'
import { taskMessageAnswers } from './task-messages'
import { taskAnswers } from './tasks'
import { usageAnswers } from './usage'

/** What an agent is at beside its conversation. */
export const runtimeAnswers: Answers = {
  ...commandAnswers,
  ...planAnswers,
  ...rewindAnswers,
  ...sideQuestionAnswers,
  ...taskAnswers,
  ...taskMessageAnswers,
  ...usageAnswers,
}
