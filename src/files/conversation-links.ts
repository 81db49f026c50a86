import { forwardServiceUrl, localServiceUrl } from '../conversation/markdown/service-links'
import { lateDoor } from '../shell/frame/late'
import { toast } from '../shell/frame/notices'
import { activeServerProfile } from '../shell/host'
import { openOutside } from '../shell/links'

const openConversationFile = lateDoor(() => import('./browser/file-browser'), 'openConversationFile')
const showLocalServiceLink = lateDoor(() => import('./service-forward'), 'showLocalServiceLink')

const canForward = () => !globalThis.VantleShare && Boolean(globalThis.Native?.portForward)

/** Decides what a tapped link does. It waits for nothing: browsers open a window only inside the tap. */
export function showConversationLink(link: string, writer?: string): void {
  const service = localServiceUrl(link)
  const href = service?.url.href ?? link
  if (service && canForward()) void showLocalServiceLink(service, activeServerProfile)
  else if (/^(?:https?:|\/\/)/i.test(href)) {
    if (!openOutside(href)) toast('链接无效')
  } else if (/^(?:file:|sandbox:|[a-z]:[\\/])/i.test(href) || !/^[a-z][a-z\d+.-]*:/i.test(href)) {
    void openConversationFile(href, writer)
  } else toast('暂不支持此链接类型')
}

/** Offers to reach any web address the way the server does. */
export function showCustomServiceForward(href: string, profileId = activeServerProfile): void {
  const target = forwardServiceUrl(href)
  if (target && canForward()) void showLocalServiceLink(target, profileId, true)
  else toast('此链接暂不支持转发')
}
