/**
 * The browser has one list of undo steps for the whole page. It would undo and redo them in any field, also behind a
 * dialog: this leaves those of other fields than the one in use where they are.
 */
export function keepUndoInField(): void {
  const keep = (event: InputEvent) => {
    if (!event.inputType.startsWith('history') || event.target === document.activeElement) return;
    event.preventDefault();
    // An editor of formatted text has its own steps, and would take the event as a request.
    event.stopImmediatePropagation();
  };
  addEventListener('beforeinput', keep, { capture: true });
}
