/*
 * Tells whether a host's connector is behind, level with or ahead of the one that the app carries.
 * `connectorVersions` gathers the two versions, and `compareVersions` judges them from its
 * arguments alone.
 */
import { bridgeRecord } from '../../shell/host'
import { store } from '../../shell/store'
import { serverWorkspaces } from './state'

export interface ConnectorVersionCheck {
  /** The host's version, and the one that the app carries. Empty where unknown. */
  remote: string
  bundled: string
  newer: boolean
  outdated: boolean
  message: string
}

export function connectorVersions(id: string): ConnectorVersionCheck {
  const state = serverWorkspaces.get(id)
  const probed = store.serverSnapshots.get(id)?.status?.version
  const remote = probed || state?.connectorVersion || state?.environment?.service.version
  return compareVersions(remote || '', bridgeRecord('appInfo').connectorVersion || '')
}

/**
 * Compares runs of digits as numbers: 1.12.3 comes before 1.12.10, which a comparison by
 * characters would turn round.
 */
const byNumbers = new Intl.Collator('en', { numeric: true })

/** Only plain versions such as 1.12.3 have an order. */
export function compareVersions(remote: string, bundled: string): ConnectorVersionCheck {
  const plain = [remote, bundled].every(version => /^\d+\.\d+\.\d+$/.test(version))
  // 0 also stands for versions that can't be compared; only the message tells that from equality.
  const order = plain ? byNumbers.compare(remote, bundled) : 0
  const verdict = order < 0 ? '有可用更新' : order > 0 ? '远端版本较新，请更新客户端' : '与客户端内附版本一致'
  return { remote, bundled, newer: order > 0, outdated: order < 0, message: plain ? verdict : '版本待检测' }
}
