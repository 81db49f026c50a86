// The login must look right before the app's code is here, and when it never comes.
import '../../shell/frame/look/tokens.css'
import '../../shell/frame/look/parts.css'
import './share.css'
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

globalThis.VantleShare = client.context
document.body.append(container)
draw()
followViewport()
void client.start()

const resume = () => client.context.resume()
addEventListener('pageshow', ({ persisted }) => persisted && resume())
addEventListener('online', resume)
document.addEventListener('visibilitychange', resume)
