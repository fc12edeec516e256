import { useEffect, useState } from 'react'
import { type Message, msg, t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { enqueueTerminalInput } from '../surface/TerminalInputQueue.ts'
import { translateNextKey } from '../surface/nextTypedKey.ts'
import { encodeAccessoryKey, encodeTypedKey, type KeyModifier } from './encodeAccessoryKey.ts'

const MODIFIERS: [KeyModifier, string, Message][] = [
  ['shift', '⇧', msg('Shift', 'key')],
  ['ctrl', '^', msg('Control', 'key')],
  ['cmd', '⌘', msg('Command', 'key')],
]
const KEYS: [string, string, Message?][] = [
  ['Escape', 'Esc'],
  ['Tab', 'Tab'],
  ['Enter', '↵', msg('Enter', 'key')],
  ['Backspace', '⌫', msg('Backspace', 'key')],
  ['ArrowUp', '↑', msg('Up arrow')],
  ['ArrowDown', '↓', msg('Down arrow')],
  ['ArrowLeft', '←', msg('Left arrow')],
  ['ArrowRight', '→', msg('Right arrow')],
  ['t', 'T'],
  ['c', 'C'],
]
const KEY_CLASS =
  'h-control min-w-10 shrink-0 rounded-md bg-content-fill px-2 text-sm active:bg-row-active aria-pressed:bg-accent aria-pressed:text-accent-foreground'

/**
 * Keys that are missing on a phone's keyboard. A modifier applies to the next key, even if that is typed on
 * the phone's keyboard.
 */
export function TerminalAccessoryKeys({ terminalId }: { terminalId: string }) {
  const [latched, setLatched] = useState<KeyModifier[]>([])
  function send(key: string) {
    if (!enqueueTerminalInput(terminalId, encodeAccessoryKey(key, latched)))
      toast.danger(t("The terminal can't accept input right now."))
    setLatched([])
  }
  useEffect(() => {
    if (latched.length === 0) return undefined
    return translateNextKey(terminalId, (character) => {
      setLatched([])
      return encodeTypedKey(character, latched)
    })
  }, [terminalId, latched])
  const toggle = (modifier: KeyModifier) =>
    setLatched(
      latched.includes(modifier) ? latched.filter((other) => other !== modifier) : [...latched, modifier],
    )
  return (
    <div
      role="group"
      aria-label={t('Terminal keys')}
      className="flex shrink-0 gap-1 overflow-x-auto p-1"
      // Keep the focus in the terminal, so that the on-screen keyboard stays open.
      onPointerDown={(event) => event.preventDefault()}
    >
      {MODIFIERS.map(([modifier, sign, name]) => (
        <button
          key={modifier}
          type="button"
          aria-label={t(name)}
          aria-pressed={latched.includes(modifier)}
          className={KEY_CLASS}
          onClick={() => toggle(modifier)}
        >
          {sign}
        </button>
      ))}
      {KEYS.map(([key, sign, name]) => (
        <button
          key={key}
          type="button"
          aria-label={name && t(name)}
          className={KEY_CLASS}
          onClick={() => send(key)}
        >
          {sign}
        </button>
      ))}
    </div>
  )
}
