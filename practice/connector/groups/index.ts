/*
 * Merges the route tables of the group modules into one. Were two to share a key, the later spread
 * would win.
 */
import type { Answers } from '../world'
import { assetAnswers } from './assets'
import { goalAnswers } from './goals'
import { groupAnswers } from './groups'
import { memberAnswers } from './members'
import { messageAnswers } from './messages'
import { taskAnswers } from './tasks'

export const groupChatAnswers: Answers = {
  ...groupAnswers,
  ...messageAnswers,
  ...memberAnswers,
  ...taskAnswers,
  ...goalAnswers,
  ...assetAnswers,
}
