// Profile pictures: on disk, in a session and on the account.
export { syncAccountPicture } from './account-picture.ts'
export { PictureCache, PictureError, PicturePixels, preparePicture } from './picture-files.ts'
export { SessionPictures } from './session-pictures.ts'
export type { SessionPicturesOptions } from './session-pictures.ts'
