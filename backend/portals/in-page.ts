/** What a script needs in somebody else's page. */
export interface Tools {
  /** The form field or other element with this id or name. */
  find(id: string): HTMLInputElement | null;
  isShown(element: Element | null | undefined): boolean;
  /** Fills a field so that the page takes it for typed text. */
  type(field: HTMLInputElement, text: string): void;
  /** Returns what `find` gives as soon as that is truthy, or undefined at the deadline. */
  until<Found>(find: () => Found, deadline: number, stepMs: number): Promise<Found | undefined>;
}

/**
 * Makes the expression that runs a function in a page. The function goes there as text, so it can use nothing outside
 * itself but its arguments.
 */
export const inPage =
  <Values extends unknown[]>(run: (tools: Tools, ...values: Values) => unknown) =>
  (...values: Values): string =>
    `(${run})((${makeTools})(), ...${JSON.stringify(values)})`;

function makeTools(): Tools {
  const write = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!;
  return {
    find: (id) =>
      (document.getElementById(id) ?? document.getElementsByName(id)[0] ?? null) as HTMLInputElement,
    isShown: (element) => Boolean(element?.getClientRects().length),
    type: (field, text) => {
      field.focus();
      // A field of a component framework only notices what goes through the browser's own setter.
      write.call(field, text);
      for (const event of ['input', 'keyup', 'change'])
        field.dispatchEvent(new Event(event, { bubbles: true }));
    },
    until: async (find, deadline, stepMs) => {
      for (;;) {
        const found = find();
        if (found) return found;
        if (Date.now() >= deadline) return undefined;
        await new Promise((resolve) => setTimeout(resolve, stepMs));
      }
    },
  };
}
