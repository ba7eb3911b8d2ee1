/** As a ref of the first question that "Afficher les suivantes" adds: the keyboard goes on there, not after them all. */
export function focusQuestion(question: HTMLElement | null): void {
  const answer = question?.querySelector<HTMLElement>(':checked') ?? question?.querySelector('input');
  answer?.focus();
}
