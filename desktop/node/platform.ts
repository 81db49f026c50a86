import type { Platform } from '../core/platform'
import { dataFolder, type Folders } from './data-folder'
import type { ConnectorPackage } from './host-setup'
import { reach, request } from './network'
import { makeKey, readKey } from './private-keys'
import { logIn } from './ssh'

/** This computer, as it really is. */
export function nodePlatform(folders: Folders, connector?: ConnectorPackage): Platform {
  return { ...dataFolder(folders), makeKey, readKey, reach, request, login: login => logIn(login, connector) }
}
