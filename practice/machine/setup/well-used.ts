/*
 * Supplies setup records for a seed whose machine has a past. They are partial: `madeUpSetup` lays
 * them over the plain records, field by field, so `dockerRuns` keeps its plain value while `tools`
 * is replaced whole. The containers refer to the Compose file by project and service name, so a
 * service renamed in one place must be renamed in the other.
 */
import { madeUpKey } from './github'
import { pastJobs } from './jobs'
import { latestTools, type SetupRecords } from './records'

const composeFile = `services:
  web:
    image: acme/web:2.14.0
    ports:
      - "8080:8080"
    depends_on: [db]
  db:
    image: postgres:16-alpine
    volumes:
      - db-data:/var/lib/postgresql/data
  worker:
    image: acme/worker:2.14.0

volumes:
  db-data:
`

/**
 * Everything but cc-switch is installed, Docker included, which the plain records lack.
 */
const { 'cc-switch': _, ...tools } = latestTools

/** A server that has been at work for a while. Its service "worker" has no container yet. */
export const wellUsed: Partial<SetupRecords> = {
  tools,
  codex: { model: 'gpt-5-codex', model_reasoning_effort: 'medium', sandbox_mode: 'workspace-write' },
  github: {
    name: '林晓',
    email: 'lin@example.com',
    publicKey: madeUpKey('lin'),
    configured: true,
    port: 22,
    account: 'practice',
  },
  containers: [
    {
      name: 'acme-web-1',
      image: 'acme/web:2.14.0',
      running: true,
      ports: '0.0.0.0:8080->8080/tcp',
      project: 'acme',
      service: 'web',
    },
    { name: 'acme-db-1', image: 'postgres:16-alpine', running: true, project: 'acme', service: 'db' },
    { name: 'redis', image: 'redis:7.4', running: true, ports: '127.0.0.1:6379->6379/tcp' },
    { name: 'nightly-backup', image: 'restic/restic:0.17.1', running: false },
  ],
  composeProjects: [{ name: 'acme', path: '/srv/apps/acme-web/compose.yaml', content: composeFile }],
  jobs: pastJobs(27),
}
