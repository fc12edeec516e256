import { copyWorld } from '../world/copyWorld.ts'
import { emptyPlace, removePlace } from '../world/place.ts'
import { testBuild } from './testBuild.ts'

/* Makes what all journeys share, while other tests run. */

const place = emptyPlace()
await copyWorld(await testBuild(), place, {})
removePlace(place)
