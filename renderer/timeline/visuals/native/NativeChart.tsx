/*
 * Shows a chart block with a legend that hides series, a readout of the values at one point, and a
 * switch to a table of the same data. The lasting view (hidden series, selected point, table or
 * chart) belongs to the parent, and each change is passed up as a whole new view. Only the hovered
 * point and the measured width are local to the plot. Formulas are evaluated on each render, so
 * the chart follows the inputs.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useCallback, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import { VisualStatus } from '../VisualCard.tsx'
import type { VisualUiViewState } from '../visualViewState.ts'
import { BarPlot, LinePlot, seriesColor } from './chartPlots.tsx'
import { evaluateNativeVisualFormula, nativeValueFormatter, type InputValues } from './formulas.ts'
import { NativeTable } from './NativeTable.tsx'
import type { BlockOf } from './nativeVisualSpec.ts'
import type { TableView } from './tableRows.ts'

const MIN_PLOT_WIDTH = 280

type ChartView = VisualUiViewState['charts'][number][1]
type PlotProps = {
  block: BlockOf<'chart'>
  inputs: InputValues
  view: ChartView
  onViewChange: (view: ChartView) => void
}

export function NativeChart({
  tableView,
  onTableViewChange,
  ...props
}: PlotProps & { tableView: TableView; onTableViewChange: (view: TableView) => void }) {
  const { block, inputs, view, onViewChange } = props
  const { hiddenSeries, showTable } = view
  return (
    <div className="flex flex-col gap-2">
      <div className="-mx-2 flex flex-wrap items-center gap-0.5">
        {block.series.map(({ label }, index) => {
          // Series are hidden by position, not by label, so two series with the same label can be
          // switched separately.
          const isHidden = hiddenSeries.includes(index)
          // Builds a new array, because the current one belongs to the parent's view. With series
          // 0 and 2 hidden, pressing 2 gives [0] and pressing 1 gives [0, 2, 1]. The order doesn't
          // matter, as the list is only searched.
          const toggled = isHidden
            ? hiddenSeries.filter((other) => other !== index)
            : [...hiddenSeries, index]
          return (
            <Button
              key={index}
              size="sm"
              variant="ghost"
              aria-pressed={showTable || !isHidden}
              isDisabled={showTable}
              className={isHidden ? 'text-muted line-through' : ''}
              onPress={() => onViewChange({ ...view, hiddenSeries: toggled })}
            >
              <span
                className={`size-2 rounded-full ${isHidden ? 'opacity-30' : ''}`}
                style={{ background: seriesColor(index) }}
              />
              {label}
            </Button>
          )
        })}
        <Button
          size="sm"
          variant="ghost"
          className="ms-auto text-muted"
          onPress={() => onViewChange({ ...view, showTable: !showTable })}
        >
          {showTable ? t('Show chart') : t('Show table')}
        </Button>
      </div>
      {showTable ? (
        <NativeTable
          block={asTable(block)}
          inputs={inputs}
          view={tableView}
          onViewChange={onTableViewChange}
        />
      ) : (
        <InspectedPlot {...props} />
      )}
    </div>
  )
}

function InspectedPlot({ block, inputs, view, onViewChange }: PlotProps) {
  const [hovered, setHovered] = useState<number>()
  const [width, setWidth] = useState(800)
  // A ref callback that returns its own cleanup, so the observer ends when the box leaves the
  // page, for example after the last series is hidden. It must keep its identity, or React would
  // detach and attach it on each render. The observer also reports once at the start, which
  // replaces the initial 800.
  const measure = useCallback((box: HTMLDivElement) => {
    // In a box narrower than the minimum, the plot keeps a width of 280.
    const observer = new ResizeObserver(() => setWidth(Math.max(box.clientWidth, MIN_PLOT_WIDTH)))
    observer.observe(box)
    return () => observer.disconnect()
  }, [])
  const { labels } = block
  // A hovered point wins over the selected one. The selected point is limited to the labels there
  // are: a stored point of 11 becomes 7 in a chart with 8 labels.
  const point = hovered ?? Math.min(view.point, labels.length - 1)
  // The index is attached before the filter, so it still refers to the position in the block. If
  // series 0 of 3 is hidden, the others keep 1 and 2 and don't take over its place.
  const series = block.series
    .map(({ label, values }, index) => ({
      index,
      label,
      values: values.map((value) => evaluateNativeVisualFormula(value, inputs)),
    }))
    .filter(({ index }) => !view.hiddenSeries.includes(index))
  // Must come after the hooks above, which have to run on each render.
  if (series.length === 0) return <VisualStatus>{t('No series is shown.')}</VisualStatus>

  const format = nativeValueFormatter(block.format, i18n.locale)
  // Axis ticks get a short form, while the readout below the plot keeps the block's own format.
  const formatTick = nativeValueFormatter(block.format, i18n.locale, {
    notation: 'compact',
    maximumFractionDigits: 1,
  })
  // Drop the hovered point first, since it would otherwise go on hiding the new selection. The
  // buttons count from the point on display: with 4 hovered and 1 selected, the next one is 5.
  // They are disabled at both ends, which keeps the result within the labels.
  function select(next: number): void {
    setHovered(undefined)
    onViewChange({ ...view, point: next })
  }
  const Plot = block.kind === 'bar' ? BarPlot : LinePlot
  return (
    <>
      <div ref={measure}>
        <Plot
          width={width}
          label={block.title ?? t('Chart')}
          labels={labels}
          series={series}
          point={point}
          format={format}
          formatTick={formatTick}
          onHover={setHovered}
        />
      </div>
      <div role="group" aria-label={t('Values at one point')} className="flex items-center gap-2 text-xs">
        {labels.length > 1 && (
          <IconButton
            size="sm"
            label={t('Previous point')}
            isDisabled={point === 0}
            onPress={() => select(point - 1)}
          >
            <ChevronLeft />
          </IconButton>
        )}
        <p aria-live="polite" className="flex flex-1 flex-wrap justify-center gap-x-4 tabular-nums">
          <span className="font-medium">{labels[point]}</span>
          {series.map(({ index, label, values }) => (
            <span key={index}>
              <span className="text-muted">{label}</span> {format(values[point] ?? null)}
            </span>
          ))}
        </p>
        {labels.length > 1 && (
          <IconButton
            size="sm"
            label={t('Next point')}
            isDisabled={point === labels.length - 1}
            onPress={() => select(point + 1)}
          >
            <ChevronRight />
          </IconButton>
        )}
      </div>
      {series.some(({ values }) => values.includes(null)) && (
        <VisualStatus>{t("Some values aren't numbers and are left out.")}</VisualStatus>
      )}
    </>
  )
}

/**
 * Turns series into columns and labels into rows. Labels Q1 and Q2 with a series of 10 and 20
 * become the rows [Q1, 10] and [Q2, 20]. Hidden series are included, which is why the legend shows
 * each series as pressed and is disabled beside the table. Values are passed on unevaluated,
 * together with the inputs. Each series needs a value for each label.
 */
function asTable({ title, labels, series, format }: BlockOf<'chart'>): BlockOf<'table'> {
  return {
    type: 'table',
    title: title ?? t('Chart data'),
    columns: [{ label: t('Label') }, ...series.map(({ label }) => ({ label, format }))],
    rows: labels.map((label, at) => [label, ...series.map(({ values }) => values[at]!)]),
  }
}
