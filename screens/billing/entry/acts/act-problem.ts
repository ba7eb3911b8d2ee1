import i18next from 'i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';

/** Returns why the acts can't be billed, if they can't, and focuses the field to correct. */
export function pointAtProblem(acts: readonly CnsCodeLine[], editor: HTMLElement | null): string | null {
  const unpriced = acts.find(({ tarif }) => !tarif);
  const wrong = editor?.querySelector<HTMLInputElement>(
    `td ${unpriced ? '[data-field=tarif]' : ''}[aria-invalid=true]`,
  );
  // An act without a label is most often a mistyped code.
  const code = wrong?.closest('tr')?.querySelector<HTMLElement>('[data-field=code]');
  (unpriced && !unpriced.desc ? code : wrong)?.focus();
  if (unpriced) {
    return i18next.t(
      'invoiceStep1Page.unpriced',
      '« {{act}} » n’a pas de prix : corrigez le code ou saisissez un montant.',
      { act: unpriced.code || unpriced.desc },
    );
  }
  if (!wrong) return null;
  return i18next.t('invoiceStep1Page.toCorrect', '{{field}} : « {{value}} » est à corriger.', {
    field: wrong.ariaLabel,
    value: wrong.value,
  });
}
