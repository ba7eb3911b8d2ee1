/**
 * Names a list's marked option in the field where one types, so that a screen reader says what Enter takes. Mantine does so
 * only after an arrow key. This is the `ref` of every list of options, see the theme.
 */
export function speakMarkedOption(list: HTMLElement | null) {
  if (!list) return;
  let told: Element | null = null;
  const tell = () => {
    const marked = list.querySelector('[data-combobox-selected]');
    const field = fieldOf(list);
    if (told !== field) told?.removeAttribute('aria-activedescendant');
    told = field;
    if (marked) field?.setAttribute('aria-activedescendant', marked.id);
    else field?.removeAttribute('aria-activedescendant');
  };
  const observer = new MutationObserver(tell);
  observer.observe(list, { subtree: true, childList: true, attributeFilter: ['data-combobox-selected'] });
  tell();
  return () => {
    observer.disconnect();
    told?.removeAttribute('aria-activedescendant');
  };
}

function fieldOf(list: HTMLElement): Element | null {
  const controlling = `[aria-controls="${list.id}"]`;
  const field = document.querySelector(`${controlling}:focus`) ?? document.querySelector(controlling);
  // A field names its list only once it is drawn again after the opening, and a button never does. A closed list can stay
  // mounted.
  return (
    field ?? (list.checkVisibility() ? document.querySelector(':is(input, textarea, button):focus') : null)
  );
}
