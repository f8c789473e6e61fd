// A remark plugin that tells formulas from amounts of money. It follows the plugin for formulas, whose parser it takes
// over.

import type { Construct, State } from 'micromark-util-types';
import type {} from 'remark-parse';
import type { Processor } from 'unified';
import { DOLLAR_FORMULA } from '../../../contracts/formulas.ts';

const DOLLAR = '$'.charCodeAt(0);

const FORMULA_START = new RegExp(`^(?:\\$\\$|${DOLLAR_FORMULA.source})`);

/**
 * The original tokenizer runs first and finds the closing dollars. The wrapped `ok` then has the
 * last word on the formula as a whole.
 */
function withoutAmounts(formula: Construct): Construct {
  return {
    ...formula,
    tokenize(effects, ok, nok) {
      const start = this.now();
      const end: State = (code) => {
        // The character behind the formula is part of the test, so the pattern can look one place
        // past the closing dollars. On `nok` the parser goes back to the first dollar, which can
        // then stay text.
        const written = this.sliceSerialize({ start, end: this.now() });
        return FORMULA_START.test(written + String.fromCharCode(code ?? 0)) ? ok(code) : nok(code);
      };
      return formula.tokenize.call(this, effects, end, nok);
    },
  };
}

export function dollarFormulas(this: Processor): void {
  for (const extension of this.data().micromarkExtensions ?? []) {
    // The entry for a character may be one construct or a list, and `flat` levels both.
    const formula = [extension.text?.[DOLLAR] ?? []].flat()[0];
    if (formula?.name === 'mathText') extension.text = { ...extension.text, [DOLLAR]: withoutAmounts(formula) };
  }
}
