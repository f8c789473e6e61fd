/** A value that is already written as JSON in UTF-8, for one that is too large to serialise on the event loop. */
export class JsonText<Value> {
  /** Only for the type checker. */
  declare readonly value?: Value;

  constructor(readonly chunks: readonly Buffer[]) {}
}
