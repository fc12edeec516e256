/*
 * An icon in the panel of a Linux desktop. It uses the protocols that panels have in common:
 * "StatusNotifierItem" for the icon and "dbusmenu" for its menu. The names and signatures in this file come
 * from these protocols.
 */

import { type Bus, openSessionBus } from './sessionBus.ts'

export type Picture = { size: number; /** Four bytes per pixel: alpha, red, green, blue. */ argb: Buffer }
export type StatusItem = {
  /** Whether a panel currently shows the icon. */
  isShown(): boolean
  set(state: { pictures: Picture[]; tooltip: string; needsAttention: boolean }): void
  close(): void
}
type MenuEntry = { label: string; onPress(): void }

const ITEM = { path: '/StatusNotifierItem', service: 'org.kde.StatusNotifierItem' }
const MENU = { path: '/MenuBar', service: 'com.canonical.dbusmenu' }
const WATCHER = 'org.kde.StatusNotifierWatcher'
const DBUS = { path: '/org/freedesktop/DBus', service: 'org.freedesktop.DBus' }

/** Creates the icon. Returns undefined if there is no session bus, as on a machine without a desktop. */
export async function createStatusItem(
  entries: readonly MenuEntry[],
  onPress: () => void,
): Promise<StatusItem | undefined> {
  const bus = await openSessionBus()
  if (!bus) return undefined
  let isShown = false
  const lost = () => (isShown = false)
  bus.connection.on('error', lost)
  bus.connection.on('end', lost)

  const item = {
    Category: 'ApplicationStatus',
    Id: 'quorvane',
    Title: 'Quorvane',
    Status: 'Active',
    IconName: '',
    IconPixmap: [] as unknown[],
    AttentionIconPixmap: [] as unknown[],
    ToolTip: ['', [], 'Quorvane', ''],
    ItemIsMenu: false,
    Menu: MENU.path,
    WindowId: 0,
    Activate: onPress,
    SecondaryActivate: onPress,
    ContextMenu: () => undefined,
    Scroll: () => undefined,
  }
  bus.exportInterface(item, ITEM.path, {
    name: ITEM.service,
    methods: {
      Activate: ['ii', ''],
      SecondaryActivate: ['ii', ''],
      ContextMenu: ['ii', ''],
      Scroll: ['is', ''],
    },
    signals: {
      NewIcon: ['', ''],
      NewAttentionIcon: ['', ''],
      NewToolTip: ['', ''],
      NewStatus: ['s', 'status'],
    },
    properties: {
      Category: 's',
      Id: 's',
      Title: 's',
      Status: 's',
      IconName: 's',
      IconPixmap: 'a(iiay)',
      AttentionIconPixmap: 'a(iiay)',
      ToolTip: '(sa(iiay)ss)',
      ItemIsMenu: 'b',
      Menu: 'o',
      WindowId: 'i',
    },
  })
  exportMenu(bus, entries)

  const register = () =>
    bus.invoke(
      {
        destination: WATCHER,
        path: '/StatusNotifierWatcher',
        interface: WATCHER,
        member: 'RegisterStatusNotifierItem',
        signature: 's',
        body: [ITEM.path],
      },
      (error) => (isShown = !error),
    )
  // Register the icon again when a panel starts later or restarts. Otherwise, the new panel wouldn't show it.
  bus.signals.on(bus.mangle(DBUS.path, DBUS.service, 'NameOwnerChanged'), ([name, , owner]) => {
    if (name !== WATCHER) return
    isShown = false
    if (owner) register()
  })
  bus.addMatch(`type='signal',member='NameOwnerChanged',arg0='${WATCHER}'`, () => undefined)
  register()

  return {
    isShown: () => isShown,
    set({ pictures, tooltip, needsAttention }) {
      item.IconPixmap = pictures.map(({ size, argb }) => [size, size, argb])
      item.AttentionIconPixmap = item.IconPixmap
      item.ToolTip = ['', [], 'Quorvane', tooltip]
      item.Status = needsAttention ? 'NeedsAttention' : 'Active'
      for (const changed of ['NewIcon', 'NewAttentionIcon', 'NewToolTip'])
        bus.sendSignal(ITEM.path, ITEM.service, changed)
      bus.sendSignal(ITEM.path, ITEM.service, 'NewStatus', 's', [item.Status])
    },
    close: () => bus.connection.end(),
  }
}

function exportMenu(bus: Bus, entries: readonly MenuEntry[]): void {
  const labelOf = ({ label }: MenuEntry) => [['label', ['s', label]]]
  const rows = entries.map((entry, index) => ['(ia{sv}av)', [index + 1, labelOf(entry), []]])
  const press = (id: number, kind: string) => {
    if (kind === 'clicked') entries[id - 1]?.onPress()
  }
  const menu = {
    Version: 3,
    Status: 'normal',
    GetLayout: () => [1, [0, [['children-display', ['s', 'submenu']]], rows]],
    GetGroupProperties: () => entries.map((entry, index) => [index + 1, labelOf(entry)]),
    AboutToShow: () => false,
    AboutToShowGroup: () => [[], []],
    Event: press,
    EventGroup: (events: [number, string][]) => {
      for (const [id, kind] of events) press(id, kind)
      return []
    },
  }
  bus.exportInterface(menu, MENU.path, {
    name: MENU.service,
    methods: {
      GetLayout: ['iias', 'u(ia{sv}av)'],
      GetGroupProperties: ['aias', 'a(ia{sv})'],
      AboutToShow: ['i', 'b'],
      AboutToShowGroup: ['ai', 'aiai'],
      Event: ['isvu', ''],
      EventGroup: ['a(isvu)', 'ai'],
    },
    signals: {},
    properties: { Version: 'u', Status: 's' },
  })
}
