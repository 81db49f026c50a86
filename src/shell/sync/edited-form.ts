/**
 * The form of a record that others change as well: another device, or the agent. What the person has entered lies
 * over what the host has. All the rest follows the host, and no save takes it back.
 */
export interface EditedForm<Form> {
  /** What is shown, and what a save would leave. */
  readonly values: Form
  /** The person changes these fields. One that is given as it is shown isn't changed. */
  enter(fields: Partial<Form>): void
  /** What a field needs to show one of the values and to change it. */
  bind<Name extends keyof Form>(
    name: Name,
    draw: () => void,
  ): { value: Form[Name]; change(value: Form[Name]): void }
  /** The host has this now. */
  hear(held: Form): void
  /** Sends the whole form, with what the host has at this moment in all that the person has left alone. */
  save<Reply>(post: (form: Form) => Promise<Reply>): Promise<Reply>
}

/**
 * `read` gives the form as the host has it. Of fields that mean something only `together`, none is saved beside one
 * that has just been changed elsewhere: nobody has wished for the two. The person sees it, and saves again.
 */
export function editedForm<Form extends object>(
  opened: Form,
  read: () => Promise<Form>,
  together: (keyof Form)[][] = [],
): EditedForm<Form> {
  let held = opened
  /** Also what was sent without an answer and is as before again: the first save may have arrived. */
  let entered: Partial<Form> = {}

  const form: EditedForm<Form> = {
    get values() {
      return { ...held, ...entered }
    },
    enter(fields) {
      entered = { ...entered, ...differing(fields, form.values) }
    },
    bind: (name, draw) => ({
      value: form.values[name],
      change(value) {
        const fields: Partial<Form> = {}
        fields[name] = value
        form.enter(fields)
        draw()
      },
    }),
    hear(now) {
      held = now
    },
    async save(post) {
      const [before, sent] = [held, entered]
      held = await read()
      const moved = differing(held, before)
      const mixed = (names: (keyof Form)[]) =>
        names.some(name => name in sent) && names.some(name => name in moved && !(name in sent))
      if (together.some(mixed)) throw new Error('相关设置刚在别处被修改，已显示最新内容，请核对后再保存')
      const whole = { ...held, ...sent }
      const reply = await post(whole)
      held = whole
      entered = unsent(entered, sent)
      return reply
    },
  }
  return form
}

/** What has been entered since the save that sent the rest. */
export function unsent<Entered extends object>(entered: Entered, sent: Entered): Partial<Entered> {
  return pick(entered, name => entered[name] !== sent[name])
}

function differing<Fields extends object>(fields: Fields, others: Fields): Partial<Fields> {
  return pick(fields, name => JSON.stringify(fields[name]) !== JSON.stringify(others[name]))
}

function pick<T extends object>(fields: T, wanted: (name: keyof T) => boolean): Partial<T> {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => wanted(name as keyof T))) as Partial<T>
}
