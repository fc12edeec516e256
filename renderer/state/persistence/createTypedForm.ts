import { useLayoutEffect, useState } from 'react'
import * as z from 'zod'
import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { dropKey, setKey } from '../app/recordKeys.ts'
import { keepTyped } from './keepInSession.ts'

/** What is typed into open forms. It is stored in the clear: secrets stay out. */
const useTypedForms = create<Record<string, unknown>>()(() => ({}))
// Phones load a page anew that was out of sight for a while.
keepTyped(useTypedForms, 'quorvane-typed-forms', z.record(z.string(), z.unknown()))

/**
 * A form that its page opens again as it was left, when nobody has saved or discarded it. `Typed` says all that the form
 * needs for that; `place` tells forms of the same kind apart.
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
  /** For the open form; none while it says what is stored anyway. */
  function useKept(place: string | undefined, typed: Typed | undefined): void {
    // One that is still to run when the form closes would keep again what was just forgotten.
    useLayoutEffect(() => keep(place, typed))
  }
  return {
    /** None as well where an earlier version wrote something else. */
    read,
    forget: (place?: string): void => keep(place, undefined),
    useKept,
    /** The state of a form that is always open, and begins with `empty` again when that is set. */
    useTyped(place: string | undefined, empty: Typed) {
      const [typed, setTyped] = useState(() => read(place) ?? empty)
      useKept(place, isSameData(typed, empty) ? undefined : typed)
      return [typed, setTyped] as const
    },
  }
}
