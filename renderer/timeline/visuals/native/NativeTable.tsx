/*
 * Shows a table block with a filter, sortable columns and a button that copies the rows on
 * display. The component keeps no state: the query and the sorting are in the parent's view, and
 * `tableRows` derives the visible rows from the block, the inputs and that view on each render.
 * Typing or pressing a header only passes up a new view.
 */
import { ArrowDown, ArrowUp } from 'lucide-react'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import { CopyButton } from '../../markdown/CopyButton.tsx'
import { VisualStatus } from '../VisualCard.tsx'
import type { InputValues } from './formulas.ts'
import type { BlockOf } from './nativeVisualSpec.ts'
import { tableAsText, tableRows, type TableView } from './tableRows.ts'

/**
 * Applied twice: the field limits what can be typed, and the change handler cuts whatever still
 * arrives longer.
 */
const MAX_QUERY_LENGTH = 200

type Props = {
  block: BlockOf<'table'>
  inputs: InputValues
  view: TableView
  onViewChange: (view: TableView) => void
}

/**
 * The filter field depends on the rows of the block, not on the visible ones. It therefore stays
 * when a query matches nothing, and the query can be cleared. The two messages for an empty table
 * make the same distinction.
 */
export function NativeTable({ block, inputs, view, onViewChange }: Props) {
  // Each row comes with two forms of its content: `texts` is what the table shows, and `cells` is
  // what the copy button takes. Its `index` serves as the key.
  const rows = tableRows(block, inputs, view, i18n.locale)
  // A column is aligned left only if each of its cells in the block is a string. One other value,
  // such as a number, moves the whole column to the right. The check ignores the filter, so
  // columns don't change sides while someone types.
  const alignments = block.columns.map((_, column) =>
    block.rows.every((row) => typeof row[column] === 'string') ? 'left' : 'right',
  )
  const { sort } = view
  function sortBy(column: number): void {
    // Pressing the sorted column switches between the two directions, and any other column starts
    // ascending. Once a column is sorted, no further press returns to the unsorted order.
    const direction = sort?.column === column && sort.direction === 'ascending' ? 'descending' : 'ascending'
    onViewChange({ ...view, sort: { column, direction } })
  }
  // Only drawn in the header of the sorted column, so the arrow chosen without any sorting doesn't
  // appear.
  const SortMark = sort?.direction === 'descending' ? ArrowDown : ArrowUp
  return (
    <div className="flex flex-col gap-2">
      {block.rows.length > 0 && (
        <div className="flex items-center gap-2">
          <SearchField
            className="w-56"
            label={t('Filter rows')}
            maxLength={MAX_QUERY_LENGTH}
            value={view.query}
            onChange={(query) => onViewChange({ ...view, query: query.slice(0, MAX_QUERY_LENGTH) })}
          />
          <span role="status" className="ms-auto shrink-0 text-xs text-muted tabular-nums">
            {t('{shown} of {total} rows', { shown: rows.length, total: block.rows.length })}
          </span>
          {rows.length > 0 && (
            <CopyButton
              label={t('Copy rows')}
              text={tableAsText([block.columns.map(({ label }) => label), ...rows.map(({ cells }) => cells)])}
            />
          )}
        </div>
      )}
      <div className="quorvane-table-frame">
        <table aria-label={block.title ?? t('Table')}>
          <thead>
            <tr>
              {block.columns.map(({ label }, column) => (
                <th
                  key={column}
                  scope="col"
                  align={alignments[column]}
                  aria-sort={sort?.column === column ? sort.direction : 'none'}
                >
                  <button
                    type="button"
                    className="inline-flex cursor-pointer items-center gap-1 hover:text-foreground"
                    onClick={() => sortBy(column)}
                  >
                    {label}
                    {sort?.column === column && <SortMark aria-hidden className="size-3" />}
                  </button>
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map(({ index, texts }) => (
              <tr key={index}>
                {texts.map((text, column) => (
                  <td key={column} align={alignments[column]}>
                    {text}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
        {rows.length === 0 && (
          <VisualStatus>{block.rows.length > 0 ? t('No matching rows.') : t('No rows')}</VisualStatus>
        )}
      </div>
    </div>
  )
}
