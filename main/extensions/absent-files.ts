import { errorCode } from '../../contracts/errors.ts';

/** Answers nothing when the path leads nowhere; every other failure stays one. */
export async function unlessAbsent<T>(access: Promise<T>): Promise<T | undefined> {
  try {
    return await access;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}
