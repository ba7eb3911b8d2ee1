export type CodeProblem = 'required' | 'length' | 'checkDigits';

/**
 * What is wrong with a provider code at the national health fund: eight digits, of which the last two check the others
 * in the codes of doctors and dentists.
 */
export function validatePrescriberCode(code: string): { isValid: boolean; error?: CodeProblem } {
  const digits = code.replace(/[\s-]/g, '');
  const problem = (error: CodeProblem) => ({ isValid: false, error });
  if (!digits) return problem('required');
  if (!/^\d{8}$/.test(digits)) return problem('length');
  const isChecked = /^9[01]/.test(digits);
  if (isChecked && Number(digits.slice(0, 6)) % 97 !== Number(digits.slice(6))) return problem('checkDigits');
  return { isValid: true };
}

/** "90000034" as people read it: "90 0000-34", also while it is being typed. */
export function printedProviderCode(code: string): string {
  const digits = code.replace(/\D/g, '').slice(0, 8);
  return digits.replace(/^(\d{2})(\d{1,4})(\d*)$/, (_, kind, number, check) =>
    [`${kind} ${number}`, check].filter(Boolean).join('-'),
  );
}
