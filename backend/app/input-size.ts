import { MOST_ITEMS, MOST_VALUES } from '../core/calls/fields.ts';
import { refuse } from '../core/refusal.ts';

/** Of all texts of one call together: some three hundred pages. */
const MOST_CHARACTERS = 1_000_000;
/** A value that is nested thousands deep overflows the stack when it is stored as JSON. */
const DEEPEST = 100;

/** Refuses an input so large that validating or storing it would hold up the whole practice. */
export function checkInputSize(input: object): void {
  let values = 0;
  let characters = 0;
  for (const [field, given] of Object.entries(input)) {
    const tooLarge = () => refuse('invalid_input', { field: field.slice(0, 100), message: 'Too large' });
    const waiting: [value: unknown, depth: number][] = [[given, 0]];
    while (waiting.length) {
      const [value, depth] = waiting.pop()!;
      if (typeof value === 'string') characters += value.length;
      if (++values > MOST_VALUES || characters > MOST_CHARACTERS || depth > DEEPEST) tooLarge();
      if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) continue;
      const items = Array.isArray(value) ? value : Object.values(value);
      if (items.length > MOST_ITEMS) tooLarge();
      for (const item of items) waiting.push([item, depth + 1]);
    }
  }
}
