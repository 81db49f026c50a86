/*
 * Tries the form against a host that is a single variable, so that a test can change the record
 * behind the form's back or lose a reply. Entries go in through `enter`, `save` posts the merged
 * record, and the assertions compare the host's copy with what the form shows.
 */
import { assert, test } from 'vitest'
import { editedForm } from './edited-form'

const opened = { model: 'atlas-5', effort: 'high', access: 'full' }

/** A host whose record is in `held`, and the form that was opened on it. */
function world() {
  const host = { held: { ...opened }, losesReply: false }
  const form = editedForm(opened, async () => host.held, [['model', 'effort']])
  const save = () =>
    form.save(async whole => {
      // Stored before the throw: the host has the save although the form sees a failure.
      host.held = whole
      if (host.losesReply) throw new Error('no answer')
    })
  return { host, form, save }
}

test('a save changes what the person has entered, and nothing else', async () => {
  const { host, form, save } = world()
  // Access is entered as it is shown, so it doesn't count as a change and the host's later
  // `read-only` survives.
  form.enter({ effort: 'low', access: 'full' })
  host.held = { ...opened, access: 'read-only' }
  await save()
  assert.deepEqual(host.held, { ...opened, effort: 'low', access: 'read-only' })
  assert.deepEqual(form.values, host.held, 'the form shows what the host has')

  host.held = { ...host.held, effort: 'medium' } // it is the other device's wish by now
  form.hear(host.held)
  form.enter({ access: 'full' })
  await save()
  assert.deepEqual(host.held, { ...opened, effort: 'medium' })
})

test('what is put back after a lost reply is put back on the host as well', async () => {
  const { host, form, save } = world()
  host.losesReply = true
  form.enter({ effort: 'low' })
  await save().catch(() => {})
  host.losesReply = false
  // The failed save left `low` among the entries, so `high` differs from what is shown and is
  // sent, though it equals the opened value.
  form.enter({ effort: 'high' })
  await save()
  assert.deepEqual(host.held, opened)
})

test('a combination that nobody has seen is shown first, and saved by the next try', async () => {
  const { host, form, save } = world()
  form.enter({ effort: 'low' })
  host.held = { ...opened, model: 'atlas-6' }
  const refused = await save().catch((error: Error) => error.message)
  assert.include(refused, '请核对后再保存')
  assert.equal(host.held.effort, 'high')
  assert.deepEqual(form.values, { ...opened, model: 'atlas-6', effort: 'low' })
  // The refused save already took over the host's new model, so this time nothing has moved.
  await save()
  assert.equal(host.held.effort, 'low')
})
