import { notBuiltView } from '../../contracts/notBuilt.ts'

export const ImageLightboxHost = notBuiltView('image viewer')
