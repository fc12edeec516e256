import { useLayoutEffect, useState } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { dropKey, setKey } from '../app/recordKeys.ts'
import { keepTyped } from './keepInSession.ts'

/** What the user has typed into open forms. It is stored unencrypted, so secrets must stay out. */
const useTypedForms = create<Record<string, unknown>>()(() => ({}))
// Phones reload a page that was in the background for a while, which must not lose the user's input.
keepTyped(useTypedForms, 'quorvane-typed-forms', z.record(z.string(), z.unknown()))

/**
 * Returns functions that keep a form's unsaved input, and restore it when the page opens the form again.
 * `Typed` is the input to keep. `place` distinguishes forms of the same kind.
 */
export function createTypedForm<Typed>(kind: string, schema: z.ZodType<Typed>) {
  const keyOf = (place: string | undefined) => `${kind} ${place ?? ''}`
  function keep(place: string | undefined, typed: Typed | undefined): void {
    const key = keyOf(place)
    const forms = useTypedForms.getState()
    if (isSameData(forms[key], typed)) return
    useTypedForms.setState(typed === undefined ? dropKey(forms, key) : setKey(forms, key, typed), true)
  }
  const read = (place?: string): Typed | undefined =>
    schema.safeParse(useTypedForms.getState()[keyOf(place)]).data
  /** Keeps the input of the open form. Pass undefined while it has no unsaved changes. */
  function useKept(place: string | undefined, typed: Typed | undefined): void {
    // Not `useEffect`: an effect still pending when the form closes would store again what `forget` has just
    // removed.
    useLayoutEffect(() => keep(place, typed))
  }
  return {
    /**
     * Returns the kept input. Undefined if there is none, or if an earlier version stored it in another
     * format.
     */
    read,
    forget: (place?: string): void => keep(place, undefined),
    useKept,
    /** The state of a form that is always open. Input that equals `empty` isn't kept. */
    useTyped(place: string | undefined, empty: Typed) {
      const [typed, setTyped] = useState(() => read(place) ?? empty)
      useKept(place, isSameData(typed, empty) ? undefined : typed)
      return [typed, setTyped] as const
    },
  }
}
