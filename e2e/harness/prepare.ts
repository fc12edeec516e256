import { copyWorld } from '../world/copyWorld.ts'
import { emptyPlace, removePlace } from '../world/place.ts'
import { testBuild } from './testBuild.ts'

/*
 * Prepares the build and the test data that all end-to-end tests share, while other tests are still running.
 */

const place = emptyPlace()
await copyWorld(await testBuild(), place, {})
removePlace(place)
