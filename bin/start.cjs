// What `npm start` runs.
require('./moreThreads.cjs')
void import('./start.mjs')
