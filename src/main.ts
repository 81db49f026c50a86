// The shared styles come first: each room's own refine them.
import './shell/index'
import { initAgentConfig } from './agent-config/index'
import { initConversation } from './conversation/index'
import { initFiles } from './files/index'
import { initGateway } from './gateway/index'
import { initGroups } from './groups/index'
import { initNavigation } from './navigation/index'
import { initRuntime } from './runtime/index'
import { initServers } from './servers/index'
import { initSettings } from './settings/index'
import { initSharing } from './sharing/index'
import { initFrameButtons } from './shell/frame/frame-buttons'
import { appStarted } from './shell/frame/started'
import { initShell } from './shell/index'
import { startPage } from './shell/startup'
import { initTerminal } from './terminal/index'

// Every room opens its doors, lowest first; then the page starts.
initShell()
initConversation()
initNavigation()
initServers()
initRuntime()
initTerminal()
initFiles()
initGateway()
initSharing()
initAgentConfig()
initGroups()
initSettings()
initFrameButtons()
startPage()
appStarted()
