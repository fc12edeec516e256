// The entry point of `npm start`.
require('./moreThreads.cjs')
void import('./start.mjs')
