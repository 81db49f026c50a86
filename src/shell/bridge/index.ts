import type { ChannelCalls, ChannelCommands, ChannelGetters } from './channels'
import type { DeviceCalls, DeviceCommands, DeviceGetters } from './device'
import type { McpOAuthCalls } from './mcp-oauth'
import type { NotificationCalls, NotificationCommands, NotificationGetters } from './notifications'
import type { PortForwardCalls } from './port-forwards'
import type { ProbeCalls } from './probes'
import type { ProfileCalls, ProfileCommands, ProfileGetters } from './profiles'
import type { SetupCalls, SetupGetters } from './remote-setup'
import type { RequestCalls, RequestCommands } from './requests'
import type { SshFileCalls } from './ssh-files'
import type { SshKeyCalls } from './ssh-keys'
import type { TransferCalls, TransferCommands, TransferGetters } from './transfers'

// The contract with the native part: types only. No record has a field for a secret that comes back.

export type * from './channels'
export type * from './device'
export type * from './host-reports'
export type * from './json'
export type * from './mcp-oauth'
export type * from './notifications'
export type * from './page-functions'
export type * from './port-forwards'
export type * from './probes'
export type * from './profiles'
export type * from './remote-setup'
export type * from './requests'
export type * from './ssh-files'
export type * from './ssh-keys'
export type * from './transfers'

/** Made with `nativeCall`. On the bridge each takes a request id first, and answers through `nativeReply`. */
export interface Calls
  extends ChannelCalls,
    DeviceCalls,
    McpOAuthCalls,
    NotificationCalls,
    PortForwardCalls,
    ProbeCalls,
    ProfileCalls,
    RequestCalls,
    SetupCalls,
    SshFileCalls,
    SshKeyCalls,
    TransferCalls {}

/** Answer at once, and are up to date as soon as the operation that changed them has answered. */
export interface Getters
  extends ChannelGetters,
    DeviceGetters,
    NotificationGetters,
    ProfileGetters,
    SetupGetters,
    TransferGetters {}

/** Are called directly, and return at once. */
export interface Commands
  extends ChannelCommands,
    DeviceCommands,
    NotificationCommands,
    ProfileCommands,
    RequestCommands,
    TransferCommands {}

/** The bridge object. A native part may lack any operation. */
export type NativeBridge = Partial<Getters & Commands> & {
  [Name in keyof Calls]?: (requestId: string, ...args: Parameters<Calls[Name]>) => void
}

declare global {
  var Native: NativeBridge | undefined
  /** There in the desktop shell alone. */
  var VantleDesktop: unknown
}
