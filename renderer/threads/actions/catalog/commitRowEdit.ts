import { captureRendererException } from '../../../frame/telemetry/crashReporting.ts'
import { withFields } from '../../../state/app/recordKeys.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { CatalogEdit, CatalogRow, CatalogRowKind } from '../../hostConnectionAdapter.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { commitOptimisticCatalogEdit } from '../../../remote/catalog/optimisticEdits.ts'

export type EditCallbacks = { onSuccess?: () => void; onFailure?: (error: unknown) => void }

type RowEdit<Kind extends CatalogRowKind> = Pick<CatalogEdit<Kind>, 'row' | 'write' | 'coalesceKey'> &
  EditCallbacks & {
    /** The store action that makes the change. */
    change: () => void
    onSettled?: () => void
  }

/**
 * Makes a change at once and sends it to the host. If the host refuses, undoes the change and
 * shows the error.
 */
export function commitThreadEdit({ row: before, change, ...edit }: RowEdit<'thread'>): void {
  const view = changeView(change)
  const after = useAppStore.getState().threads.find(({ id }) => id === before.id) ?? before
  // Leave out the status. Otherwise, this pending change would hide the status that the host reports
  // meanwhile.
  const { status: _status, ...patch } = changedFields(before, after)
  commit('thread', before, patch, edit, (row) => {
    useAppStore.setState(({ threads }) => ({
      threads: threads.map((thread) =>
        thread.id === before.id ? withFields(thread, pickFields(row, patch)) : thread,
      ),
    }))
    view.restore()
  })
}

export function commitProjectEdit({ row: before, change, ...edit }: RowEdit<'project'>): void {
  const view = changeView(change)
  const after = useAppStore.getState().projects.find(({ id }) => id === before.id) ?? before
  const patch = changedFields(before, after)
  commit('project', before, patch, edit, (row) => {
    useAppStore.setState(({ projects }) => ({
      projects: projects.map((project) =>
        project.id === before.id ? withFields(project, pickFields(row, patch)) : project,
      ),
    }))
    view.restore()
  })
}

function commit<Kind extends CatalogRowKind>(
  kind: Kind,
  row: CatalogRow<Kind>,
  patch: Partial<CatalogRow<Kind>>,
  { write, coalesceKey, onSuccess, onFailure, onSettled }: Omit<RowEdit<Kind>, 'row' | 'change'>,
  restore: (row: CatalogRow<Kind>) => void,
): void {
  const committed = commitOptimisticCatalogEdit<Kind>({
    kind,
    row,
    patch,
    serverGeneratedFields: ['updatedAt', 'archivedAt', 'doneAt'],
    ...(coalesceKey && { coalesceKey }),
    apply: () => undefined,
    write,
    restore,
  })
  const settled = committed.then(onSuccess, (error: unknown) => {
    reportCommandFailure(error)
    onFailure?.(error)
  })
  settled.finally(onSettled).catch((error: unknown) => {
    captureRendererException(error, { featureArea: 'thread-commands' })
  })
}

/**
 * Runs a change that may switch the view. `restore` switches back, unless the user has navigated after the
 * change.
 */
function changeView(change: () => void): { restore: () => void } {
  const { view: before } = useAppStore.getState()
  change()
  const { view: after } = useAppStore.getState()
  return {
    restore: () => {
      if (after !== before && useAppStore.getState().view === after) useAppStore.setState({ view: before })
    },
  }
}

function changedFields<Row extends object>(before: Row, after: Row): Partial<Row> {
  const fields = [...new Set([...Object.keys(before), ...Object.keys(after)])] as (keyof Row)[]
  const changed = fields.filter((field) => JSON.stringify(before[field]) !== JSON.stringify(after[field]))
  return pickFields(after, Object.fromEntries(changed.map((field) => [field, true])))
}

/** Returns the row's values of the keys in `fields`. Includes missing ones as undefined. */
function pickFields<Row extends object>(row: Row, fields: object): Partial<Row> {
  return Object.fromEntries(
    Object.keys(fields).map((field) => [field, row[field as keyof Row]]),
  ) as Partial<Row>
}
