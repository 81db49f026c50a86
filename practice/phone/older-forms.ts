import type { PhoneFamily } from './family'

/** What a page falls back on where the newer operation is missing. */
export const olderForms: PhoneFamily = ({ link, inherited: { calls } }) => ({
  calls: {
    request: (id, method, path, body) => link.call(id, 'requestForProfile', link.profile, method, path, body),
    pick: (id, sid, kind) => calls.pickMany!(id, sid, kind, '1'),
    upload: (id, sid) => calls.pickMany!(id, sid, 'image', '1'),
  },
})
