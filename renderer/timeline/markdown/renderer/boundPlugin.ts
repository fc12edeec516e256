import type { Plugin, Processor } from 'unified'

/**
 * Returns a plugin that already contains its options. Otherwise, the renderer would serialize the options for
 * each block of a text, to find the parser that belongs to them. With the sanitiser's lists, that took a
 * third of a block's time.
 */
export function boundPlugin<Options>(
  plugin: (this: Processor, options: Options) => unknown,
  options: Options,
): Plugin {
  return function (this: Processor) {
    return plugin.call(this, options)
  } as Plugin
}
