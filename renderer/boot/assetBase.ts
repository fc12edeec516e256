/** Where the build's files are: at the site's root if a `meta` tag says so, else in the page's folder. */
export function buildAssetBase(): '/' | './' {
  const isServed = location.protocol === 'http:' || location.protocol === 'https:'
  const meta = document.head.querySelector<HTMLMetaElement>('meta[name="quorvane-build-asset-base"]')
  return isServed && meta?.content === '/' ? '/' : './'
}
