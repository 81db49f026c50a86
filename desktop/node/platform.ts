import { setDefaultResultOrder } from 'node:dns'
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'
import type { Platform } from '../core/platform'
import { dataFolder, type Folders } from './data-folder'
import type { ConnectorPackage } from './host-setup'
import { reach, request } from './network'
import { makeKey, readKey } from './private-keys'
import { logIn } from './ssh'

/** This computer, as it really is. */
export function nodePlatform(folders: Folders, connector?: ConnectorPackage): Platform {
  // Where a name has several addresses, Node gives each a quarter of a second: too little for a far server. As each now
  // has long enough, those that are often set up and dead come last.
  setDefaultAutoSelectFamilyAttemptTimeout(5_000)
  setDefaultResultOrder('ipv4first')
  return { ...dataFolder(folders), makeKey, readKey, reach, request, login: login => logIn(login, connector) }
}
