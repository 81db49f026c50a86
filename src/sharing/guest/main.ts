// The login must look right before the app's code is here, and when it never comes.
import '../../shell/frame/look/tokens.css'
import '../../shell/frame/look/parts.css'
import './share.css'
import { appStarted } from '../../shell/frame/started'
import { provide } from '../../shell/hooks'
import { createShareClient } from './client'
import { renderSharedShell } from './shell'
import { followViewport } from './viewport'

// The entry of a guest's page. The app decides whose page it is when it is imported: so `VantleShare` stands
// first, and nothing here may import `shell/host.ts`, not even by way of another file.

const container = Object.assign(document.createElement('div'), { id: 'shared-shell' })
const draw = () => renderSharedShell(client, container)
const client = createShareClient({
  address: location.href,
  changed: draw,
  loadApp: () => import('../../main'),
})

function closeSharedSeats(): boolean {
  const { ready, people, error } = client.state
  const open = ready && (people || error !== '')
  if (open) client.change({ people: false, error: '' })
  return open
}

globalThis.VantleShare = client.context
provide({ closeSharedSeats })
document.body.append(container)
draw()
followViewport()
appStarted()
void client.start()

const resume = () => client.context.resume()
addEventListener('pageshow', ({ persisted }) => persisted && resume())
addEventListener('online', resume)
document.addEventListener('visibilitychange', resume)
