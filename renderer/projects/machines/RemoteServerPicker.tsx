/*
 * Offers the paired machines, and optionally this machine, in a menu. The options are derived on
 * each render from the server list and the live statuses, and the button's icon and label come
 * from the option that matches the chosen key. The caller owns the selection: the picker only
 * reports a new one through `onChange`.
 */
import { ChevronDown, ChevronUp } from 'lucide-react'
import { cloneElement, type ReactElement } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { isRemoteServerUnavailable } from '../../remote/servers/availability.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { ComputerIcon } from './MachineIcon.tsx'
import { stripDesktopLabelPrefix } from './machineLabels.ts'
import { MachineMenu } from './MachineMenu.tsx'
import { RemoteServerIcon } from './RemoteServerIcon.tsx'
import { useRemoteServerStatuses } from './useProjectMachines.ts'

export type RemoteServerPickerProps = {
  /** Without a value, the picker shows this machine or the first paired one, without calling `onChange`. */
  value?: string | null | undefined
  includeLocal?: boolean
  /** Called with null for this machine. */
  onChange: (connectionKey: string | null) => void
  /**
   * Replaces the picker's own button. It is cloned with an `onPress` that opens the menu on
   * mobile, so it must pass that prop on, and an `onPress` of its own is overwritten.
   */
  trigger?: ReactElement<{ onPress?: () => void }>
  triggerClassName?: string
  buttonClassName?: string
  detail?: string | undefined
  opensUpward?: boolean
}

/**
 * Menu ids are strings, so this id represents this machine inside the menu and becomes null again
 * when it is reported.
 */
const LOCAL = 'local'

export function RemoteServerPicker(props: RemoteServerPickerProps) {
  const { value, includeLocal, onChange, trigger, detail, opensUpward, buttonClassName = '' } = props
  const servers = remoteServers((state) => state.servers)
  const statuses = useRemoteServerStatuses()
  // Null and undefined both lead to the default. Without a local option and without servers, the
  // key stays undefined.
  const chosenKey = value ?? (includeLocal ? LOCAL : servers[0] && remoteServerConnectionKey(servers[0]))
  const paired = servers.flatMap((server) => {
    const id = remoteServerConnectionKey(server)
    // Unavailable machines are left out, except the chosen one, which must stay in the list for
    // its label and icon to be found.
    if (id !== chosenKey && isRemoteServerUnavailable({ remoteServerId: id }, statuses[id])) return []
    const icon = <RemoteServerIcon status={statuses[id] ?? 'offline'} />
    return { id, label: stripDesktopLabelPrefix(server.label), icon }
  })
  const options = includeLocal
    ? [{ id: LOCAL, label: t('Local'), icon: <ComputerIcon /> }, ...paired]
    : paired
  // Nothing is found if the chosen server is no longer in the list. The button then shows the
  // computer icon with a general label.
  const chosen = options.find(({ id }) => id === chosenKey)
  const name = t('Machine')
  const label = chosen?.label ?? (includeLocal ? t('Local') : name)
  const Chevron = opensUpward ? ChevronUp : ChevronDown

  // With the label "Studio" and the detail "main", the accessible name is "Machine: Studio ·
  // main". If the label is already the general name, it isn't said twice.
  const ownTrigger = (
    <Button
      size="sm"
      variant="ghost"
      aria-label={[label === name ? name : `${name}: ${label}`, detail].filter(Boolean).join(' · ')}
      className={`min-w-0 ${buttonClassName}`}
    >
      {chosen?.icon ?? <ComputerIcon />}
      <span title={label} className="truncate">
        {label}
      </span>
      {detail && <span className="truncate text-muted">· {detail}</span>}
      <Chevron aria-hidden className="size-3.5 shrink-0 text-muted" />
    </Button>
  )
  return (
    <MachineMenu
      label={name}
      placement={opensUpward ? 'top end' : 'bottom end'}
      triggerClassName={props.triggerClassName}
      options={options}
      value={chosenKey}
      onSelect={(id) => onChange(id === LOCAL ? null : id)}
      trigger={(onPress) => cloneElement(trigger ?? ownTrigger, { onPress })}
    />
  )
}
