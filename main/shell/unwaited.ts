/** Lets work go on in the background. Its failure goes to the error console instead of ending the process. */
export function unwaited(failurePhrase: string, work: Promise<unknown>): void {
  work.catch((error: unknown) => console.error(failurePhrase, error));
}
