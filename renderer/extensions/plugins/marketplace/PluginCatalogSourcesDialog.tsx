/*
 * Shows a modal for managing the plugin catalogs of one host, driven by a marketplace controller
 * that the caller owns. The rows come from controller.result, and adding, refreshing and removing
 * all go through controller.run, which takes one action at a time and replaces that result when it
 * succeeds. The dialog itself keeps only the typed address, the row being refreshed and the number
 * of catalogs at opening. A failed action shows its message below the address field through
 * controller.error.
 */
import { RefreshCw, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { PluginCatalog } from '../../../contracts/records/extensions/plugin.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import type { PluginMarketplace } from './usePluginMarketplace.ts'

/**
 * The controller belongs to the caller, so closing the dialog doesn't cancel a running action.
 */
type Props = { controller: PluginMarketplace; onClose: () => void }

/** Manages the catalogs in which this host finds plugins. */
export function PluginCatalogSourcesDialog({ controller, onClose }: Props) {
  const { result, busy, error, run } = controller
  const [address, setAddress] = useState('')
  // While this is set, the pending mark belongs to that row's refresh button and not to the Add
  // button.
  const [refreshingId, setRefreshingId] = useState<string>()
  // Has no setter, so it keeps the count of the first render. Opened with 2 sources, the address
  // field doesn't take the focus; once a third is added, 3 differs from 2 and the newly rendered
  // field does.
  const [countAtFirst] = useState(result.catalogs.length)
  const locale = useActiveLocale()

  async function add(): Promise<void> {
    const text = address.trim()
    // Enter in the field also leads here, without passing the disabled state of the Add button, so
    // empty text and a running action must be refused again.
    if (busy || !text) return
    const source = text.startsWith('https://')
      ? ({ type: 'git', url: text } as const)
      : ({ type: 'local', path: text } as const)
    // run resolves to undefined after a failure or refusal, and the typed address then stays in
    // the field for correction.
    if (await run({ action: 'add', source })) setAddress('')
  }

  // Joins the parts that apply and drops the false ones. A git source without a ref that was never
  // loaded gives "Branch: HEAD · never loaded"; a loaded local folder with one entry gives "1
  // plugin" and the time.
  function describe({ source, refreshedAt, entries }: PluginCatalog): string {
    // A refreshedAt of 0 would format as a date around 1970, so the last list item below leaves
    // the time out in that case.
    const time = new Date(refreshedAt).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' })
    return [
      source.type === 'git' && t('Branch: {ref}', { ref: source.ref ?? 'HEAD' }),
      refreshedAt === 0
        ? t('never loaded')
        : t('{count, plural, one {# plugin} other {# plugins}}', { count: entries.length }),
      refreshedAt > 0 && time,
    ]
      .filter(Boolean)
      .join(' · ')
  }

  return (
    <Modal
      isOpen
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={t('Plugin sources')}
      footer={
        <Button variant="secondary" onPress={onClose}>
          {t('Close')}
        </Button>
      }
    >
      <div className="space-y-4">
        {result.catalogs.length > 0 && (
          <ul className="divide-y divide-separator">
            {result.catalogs.map((catalog) => {
              const { id, name, source } = catalog
              return (
                <li key={id} aria-label={name} className="flex items-center gap-1 py-2">
                  <div className="min-w-0 flex-1 text-xs text-muted">
                    <p className="truncate text-sm font-medium text-foreground">{name}</p>
                    <p className="truncate">{source.type === 'git' ? source.url : source.path}</p>
                    <p className="truncate">{describe(catalog)}</p>
                  </div>
                  <IconButton
                    label={t('Refresh {name}', { name })}
                    isPending={busy && refreshingId === id}
                    isDisabled={busy && refreshingId !== id}
                    onPress={() => {
                      setRefreshingId(id)
                      // run catches the errors of its action and resolves to undefined, so this
                      // also clears the mark after a failed refresh.
                      void run({ action: 'refresh', catalogId: id }).then(() => setRefreshingId(undefined))
                    }}
                  >
                    <RefreshCw />
                  </IconButton>
                  <IconButton
                    label={t('Remove {name}', { name })}
                    isDisabled={busy}
                    onPress={() => void run({ action: 'remove-source', catalogId: id })}
                  >
                    <Trash2 />
                  </IconButton>
                </li>
              )
            })}
          </ul>
        )}
        <p className="text-xs text-muted">
          {t('Plugins stay installed when their source is removed. Add only sources that you trust.')}
        </p>
        <div className="flex items-end gap-2">
          <TextField
            // The new key renders the field again, with the focus, after a source was added or removed. The
            // pressed button has disappeared or is disabled by then, and the dialog only closes on Escape if
            // it contains the focus.
            key={result.catalogs.length}
            autoFocus={result.catalogs.length !== countAtFirst}
            className="flex-1"
            label={t('Add a source')}
            placeholder="https://"
            isReadOnly={busy}
            value={address}
            onChange={setAddress}
            onEnter={() => void add()}
          />
          <Button isPending={busy && !refreshingId} isDisabled={!address.trim()} onPress={() => void add()}>
            {t('Add')}
          </Button>
        </div>
        <p className="text-xs text-muted">
          {t('The address of a git repository, or a folder on that machine, with a catalog.json.')}
        </p>
        <FormError text={error} />
      </div>
    </Modal>
  )
}
