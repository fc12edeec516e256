/*
 * Renders numbers in the active locale, rolling the digits where the browser supports it. The
 * counter builds on the single number and animates only its value, while the total is plain text.
 */
import NumberFlow, { type NumberFlowProps, useCanAnimate } from '@number-flow/react'
import { useActiveLocale } from '../text/useActiveLocale.ts'

export interface AnimatedNumberProps extends Pick<
  NumberFlowProps,
  'format' | 'trend' | 'willChange' | 'prefix' | 'suffix' | 'className'
> {
  value: number
}

/** A number whose digits roll when it changes, and plain text where the browser can't animate it. */
export function AnimatedNumber({
  value,
  format,
  prefix,
  suffix,
  className = '',
  trend,
  willChange,
}: AnimatedNumberProps) {
  const canAnimate = useCanAnimate()
  const locale = useActiveLocale()
  // The caller's format comes last and can turn grouping back on. Without it, 1234 has no
  // thousands separator.
  const options = { useGrouping: false, ...format }
  const classes = `tabular-nums ${className}`
  // The plain text uses the same locale, options, prefix and suffix as the animated one, so both
  // show the same number. A change to one branch belongs in the other too.
  if (!canAnimate) {
    return (
      <span className={classes}>
        {prefix}
        {new Intl.NumberFormat(locale, options).format(value)}
        {suffix}
      </span>
    )
  }
  return (
    <NumberFlow
      isolate
      value={value}
      locales={locale}
      format={options}
      prefix={prefix}
      suffix={suffix}
      trend={trend}
      willChange={willChange}
      className={classes}
    />
  )
}

/** A count out of a total: "3/12". */
export function AnimatedCounter({
  value,
  total,
  className = '',
}: {
  value: number
  total: number
  className?: string
}) {
  return (
    <span className={`inline-flex items-baseline tabular-nums ${className}`}>
      <AnimatedNumber value={value} />/{total}
    </span>
  )
}
