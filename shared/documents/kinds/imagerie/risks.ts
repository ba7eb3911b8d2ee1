import { objectOf, textsOf } from '../../pages/values.ts';
import { riskFlags, riskTexts } from './layout.ts';

type Risks = Record<string, string | boolean>;

/** Reads the column `information` by the form's names. Throws if it can't be read: a pregnancy must not go missing. */
export function risksOf(information: unknown): Risks {
  const stored = objectOf(information);
  const texts = textsOf(stored, Object.keys(riskTexts));
  const risks = Object.fromEntries([
    ...Object.entries(riskFlags).map(([key, field]) => [field, stored[key] === 1]),
    ...Object.entries(riskTexts).map(([key, field]) => [field, texts[key]]),
  ]);
  return { ...risks, ...ticksOfDetails(risks) };
}

const detailsOf = {
  renalInsufficiency: 'renalDFG',
  previousExams: 'previousExamsDetails',
  others: 'othersDetails',
};

/** A box stays ticked while its text isn't blank. */
export const ticksOfDetails = (state: Record<string, unknown>): Record<string, true> =>
  Object.fromEntries(
    Object.entries(detailsOf).flatMap(([box, details]) =>
      String(state[details]).trim() ? [[box, true]] : [],
    ),
  );
