/*
 * Renders the blocks of a visual's spec without keeping the user's changes itself. `entry` holds
 * them as lists of key and value pairs, and a block finds its own pair by a path built from
 * positions, such as `2`, or `2/costs/0` inside a tab. A change goes the other way: `storeAt`
 * makes a new list, `onChange` gets a patch with just that list, and the result shows once it
 * comes back in as `entry`. A tabs block renders its inner blocks through the same `BlockSection`
 * as the top level, so both store state alike.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { Tab, TabList, TabPanel, Tabs } from 'react-aria-components/Tabs'
import { Button } from '../../../frame/controls/Button.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import type { VisualUiViewState } from '../visualViewState.ts'
import { evaluateNativeVisualFormula, nativeValueFormatter, type InputValues } from './formulas.ts'
import { NativeChart } from './NativeChart.tsx'
import { NativeDiagram } from './NativeDiagram.tsx'
import { NativeTable } from './NativeTable.tsx'
import type { BlockOf, NativeBlock, NativeVisualSpec } from './nativeVisualSpec.ts'

type Shared = {
  inputs: InputValues
  entry: VisualUiViewState
  onChange: (patch: Partial<VisualUiViewState>) => void
}
/** The user's changes to a block are stored under its `path`. */
type BlockProps<Block = NativeBlock> = Shared & { block: Block; path: string }

/**
 * Fits as many equal columns of at least 320px as there is room for. The inner `min(320px,100%)`
 * lets a column shrink in a container narrower than that, where a fixed minimum would overflow.
 */
export const AUTO_COLUMNS = 'grid-cols-[repeat(auto-fit,minmax(min(320px,100%),1fr))]'

/**
 * The index is both key and path, so stored state belongs to a position in the spec, not to a
 * block's content. A block's title is hidden only if the block is alone and its title equals
 * `title`.
 */
export function NativeVisualBlocks({
  spec: { blocks, layout },
  title,
  ...shared
}: Shared & { spec: NativeVisualSpec; title: string }) {
  return (
    <div className={`grid gap-6 ${layout === 'dashboard' ? AUTO_COLUMNS : 'grid-cols-1'}`}>
      {blocks.map((block, index) => (
        <BlockSection
          key={index}
          {...shared}
          block={block}
          path={String(index)}
          hidesTitle={blocks.length === 1 && block.title === title}
        />
      ))}
    </div>
  )
}

/**
 * In the dashboard layout, text and checklist blocks take one column and can sit side by side,
 * while other types span the row. `min-w-0` lets a section get narrower than its content, which a
 * grid item refuses by default.
 */
function BlockSection({ hidesTitle = false, ...props }: BlockProps & { hidesTitle?: boolean }) {
  const { type, title } = props.block
  return (
    <section className={`min-w-0 ${type === 'text' || type === 'checklist' ? '' : 'col-span-full'}`}>
      {title && !hidesTitle && <h3 className="mb-2 font-semibold">{title}</h3>}
      <BlockContent {...props} />
    </section>
  )
}

function BlockContent(props: BlockProps) {
  const { block, path, inputs, entry, onChange } = props
  // Serves charts as well as tables: a chart gets this view next to its own. The same path can be
  // a key in both `entry.tables` and `entry.charts`, because the lists are separate.
  const tableView = storedAt(entry.tables, path) ?? { query: '' }
  const storeTable = (view: typeof tableView) => onChange({ tables: storeAt(entry.tables, path, view) })
  switch (block.type) {
    case 'text':
      return <p className="wrap-anywhere whitespace-pre-wrap">{block.text}</p>
    case 'outputs':
      return <Outputs block={block} inputs={inputs} />
    case 'checklist':
      return <Checklist {...props} block={block} />
    case 'tabs':
      return <BlockTabs {...props} block={block} />
    case 'diagram':
      return <NativeDiagram block={block} />
    case 'table':
      return <NativeTable block={block} inputs={inputs} view={tableView} onViewChange={storeTable} />
    case 'chart':
      return (
        <NativeChart
          block={block}
          inputs={inputs}
          view={storedAt(entry.charts, path) ?? { hiddenSeries: [], point: 0, showTable: false }}
          onViewChange={(view) => onChange({ charts: storeAt(entry.charts, path, view) })}
          tableView={tableView}
          onTableViewChange={storeTable}
        />
      )
    // Stops compiling when a block type has no case above, because `block` is then no longer
    // `never`.
    default:
      return block satisfies never
  }
}

/**
 * A formula without a valid result evaluates to null, which the formatter turns into a dash.
 * `aria-live` makes screen readers announce results that change with the inputs.
 */
function Outputs({ block, inputs }: { block: BlockOf<'outputs'>; inputs: InputValues }) {
  return (
    <dl aria-live="polite" className="grid grid-cols-[repeat(auto-fit,minmax(min(160px,100%),1fr))] gap-2">
      {block.items.map(({ label, value, format }, index) => (
        <div key={index} className="rounded-md bg-foreground/4 px-3 py-2.5 wrap-anywhere">
          <dt className="text-xs text-muted">{label}</dt>
          <dd className="text-xl font-semibold tabular-nums">
            {nativeValueFormatter(format, i18n.locale)(evaluateNativeVisualFormula(value, inputs))}
          </dd>
        </div>
      ))}
    </dl>
  )
}

function Checklist({ block, path, entry, onChange }: BlockProps<BlockOf<'checklist'>>) {
  const items = block.items.map(({ id, label, checked = false }) => {
    const key = `${path}/${id}`
    // The stored value wins even if it is false, so an item that starts as checked can be
    // unticked. With `||`, it would jump back to checked.
    return { key, label, isChecked: storedAt(entry.checked, key) ?? checked }
  })
  // Removes the stored pairs instead of storing false, so items return to the spec's `checked`.
  // The slash in the prefix keeps path `1` from matching a key such as `10/a`.
  const reset = () => onChange({ checked: entry.checked.filter(([key]) => !key.startsWith(`${path}/`)) })
  return (
    <div className="flex flex-col gap-1.5">
      {items.map(({ key, label, isChecked }) => (
        <Checkbox
          key={key}
          isSelected={isChecked}
          onChange={(next) => onChange({ checked: storeAt(entry.checked, key, next) })}
        >
          <Checkbox.Content>
            <Checkbox.Control>
              <Checkbox.Indicator />
            </Checkbox.Control>
            <span className="font-normal">{label}</span>
          </Checkbox.Content>
        </Checkbox>
      ))}
      <div className="flex items-center gap-2">
        <span role="status" className="text-xs text-muted tabular-nums">
          {t('{done} of {total} done', {
            done: items.filter(({ isChecked }) => isChecked).length,
            total: items.length,
          })}
        </span>
        <Button size="sm" variant="ghost" className="text-muted" onPress={reset}>
          {t('Reset')}
        </Button>
      </div>
    </div>
  )
}

/**
 * Renders the blocks of the shown tab only. The tab's id is part of their paths, so what the user
 * changed in one tab is found again after a visit to another.
 */
function BlockTabs({ block: { tabs, title }, path, ...shared }: BlockProps<BlockOf<'tabs'>>) {
  const { entry, onChange } = shared
  // Falls back to the first tab if nothing is stored or the stored id matches no tab. The spec
  // requires at least one tab, so `tabs[0]` exists.
  const shown = tabs.find(({ id }) => id === storedAt(entry.tabs, path)) ?? tabs[0]!
  return (
    <Tabs
      selectedKey={shown.id}
      onSelectionChange={(id) => onChange({ tabs: storeAt(entry.tabs, path, String(id)) })}
    >
      <TabList aria-label={title ?? t('Tabs')} className="mb-4 flex gap-4 border-b border-border">
        {tabs.map(({ id, label }) => (
          <Tab
            key={id}
            id={id}
            className="-mb-px flex h-control min-w-0 cursor-pointer items-center border-b-2 border-transparent font-medium text-muted hover:text-foreground data-selected:border-(--visual-accent) data-selected:text-foreground"
          >
            <span className="truncate">{label}</span>
          </Tab>
        ))}
      </TabList>
      <TabPanel key={shown.id} id={shown.id} className="grid grid-cols-1 gap-6">
        {shown.blocks.map((block, index) => (
          <BlockSection key={index} {...shared} block={block} path={`${path}/${shown.id}/${index}`} />
        ))}
      </TabPanel>
    </Tabs>
  )
}

/**
 * Returns undefined for a key without a pair, which callers replace with a default through `??`.
 */
function storedAt<Value>(pairs: [string, Value][], key: string): Value | undefined {
  return pairs.find(([other]) => other === key)?.[1]
}

/**
 * Leaves `pairs` untouched and returns a new list. The map replaces the value of a known key in
 * place and appends a new key, so no key occurs twice: storing 3 for `b` in `a` 1, `b` 2 gives `a`
 * 1, `b` 3.
 */
function storeAt<Value>(pairs: [string, Value][], key: string, value: Value): [string, Value][] {
  return [...new Map(pairs).set(key, value)]
}
