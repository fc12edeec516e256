/** The base path of the build's files: the site's root if the page declares it, else the page's folder. */
export function buildAssetBase(): '/' | './' {
  const isServed = location.protocol === 'http:' || location.protocol === 'https:'
  const meta = document.head.querySelector<HTMLMetaElement>('meta[name="quorvane-build-asset-base"]')
  return isServed && meta?.content === '/' ? '/' : './'
}
