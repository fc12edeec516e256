/*
 * Maps a project's members to machine entries, decides whether they are worth showing, and renders
 * one small icon with a tooltip that lists each machine and folder. The same list is offered as
 * hidden text where the surrounding item has a place for a description. The tooltip's open state
 * is shared by the tooltip itself and the focus listeners on the surrounding row.
 */
import { use, useEffect, useRef, useState } from 'react'
import { Text, TextContext } from 'react-aria-components/Text'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { type MachineEntry, machineShortLabel } from './machine.ts'
import { MachineIcon } from './MachineIcon.tsx'
import { RemoteServerIcon } from './RemoteServerIcon.tsx'

type Props = { members: readonly Project[]; machineFor: (project: Project) => MachineEntry }

/**
 * Shows the machines on which a project exists. Renders nothing if that is obvious: only on this machine, or
 * on the window's only host.
 */
export function ProjectConnectionIndicator({ members, machineFor }: Props) {
  const entries = members.map(machineFor)
  const [first] = entries
  if (!first) return null
  const isWsl = first.machine.ref.env.kind === 'wsl'
  // A single entry is still shown if it is in WSL or if its host should be named. Two or more
  // entries are always shown.
  if (entries.length === 1 && !isWsl && !first.isHostNamed) return null
  return <Indicator entries={entries} first={first} />
}

function Indicator({ entries, first }: { entries: MachineEntry[]; first: MachineEntry }) {
  const icon = useRef<HTMLSpanElement>(null)
  const [isOpen, setOpen] = useState(false)
  // The context is null outside a component that provides text slots. React Aria throws an error
  // for a slot name that the context doesn't have, so the description below is rendered only if
  // the slot exists.
  const slots = (use(TextContext) as { slots?: object } | null)?.slots ?? {}

  // The icon can't be reached with the Tab key, so show the list when the surrounding row gets the keyboard
  // focus.
  useEffect(() => {
    const row = icon.current?.closest('[data-slot="menu-item"], [role^="menuitem"], [role="option"], button')
    if (!row) return
    const listening = new AbortController()
    // Focus events don't bubble, so this reacts to the row itself and not to controls inside it.
    // The controller is passed as the options object, from which the browser reads `signal`, so
    // one abort removes both listeners.
    row.addEventListener('focus', () => setOpen(row.matches(':focus-visible')), listening)
    row.addEventListener('blur', () => setOpen(false), listening)
    return () => listening.abort()
  }, [])

  const paired = entries
    .filter(({ machine }) => machine.ref.host === 'remote')
    .map(({ machine }) => machine.status)
  // Takes the best status among the paired machines: "offline" and "connecting" give "connecting".
  // It is undefined if no entry is remote, and then the icon of the first machine is shown.
  const status = (['online', 'connecting', 'offline'] as const).find((best) => paired.includes(best))
  const places = entries.map(({ machine, project }) => ({
    machine,
    label: machineShortLabel(machine),
    folder: projectLocationPath(project.location),
  }))
  const list = (
    <ul className="flex flex-col gap-1.5">
      {places.map(({ machine, label, folder }) => (
        <li key={machine.id} className="flex items-start gap-2">
          <MachineIcon machine={machine} />
          <span className="flex min-w-0 flex-col">
            {label}
            <span className="wrap-anywhere text-muted">{folder}</span>
          </span>
        </li>
      ))}
    </ul>
  )
  return (
    <>
      <Tooltip content={list} placement="right" delay={500} isOpen={isOpen} onOpenChange={setOpen}>
        <span
          ref={icon}
          role="img"
          tabIndex={-1}
          data-project-connection=""
          aria-label={places.map(({ label }) => label).join(', ')}
          className="inline-flex shrink-0 text-muted outline-none"
        >
          {status ? (
            <RemoteServerIcon status={status} className="size-3.5" />
          ) : (
            <MachineIcon machine={first.machine} className="size-3.5" />
          )}
        </span>
      </Tooltip>
      {'label' in slots && 'description' in slots && (
        <Text slot="description" className="sr-only">
          {places.map(({ label, folder }) => `${label}: ${folder}`).join('; ')}
        </Text>
      )}
    </>
  )
}
