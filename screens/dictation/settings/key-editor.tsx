/*
 * Shows that a key is stored and lets the user replace it. With a `hint` the component starts as
 * one short line with a replace button; without one the field is there from the start. Saving
 * takes `check` from null to busy, then either to an error that keeps the field open, or back to
 * null through `close`.
 */
import { Button, Code, Group, Stack, TextInput } from '@mantine/core';
import { type Ref, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type Check, CheckLine } from './check-line.tsx';
import { useSavedMark } from './saved-mark.tsx';

/** Shows a stored key by its hint, and takes a new one. `onSave` tests and keeps it, and answers why it can't. */
export function DictationKeyEditor({
  hint,
  placeholder,
  inputRef,
  onSave,
}: {
  hint: string | undefined;
  placeholder: string;
  inputRef?: Ref<HTMLInputElement>;
  onSave(key: string): Promise<string | undefined>;
}) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  const [check, setCheck] = useState<Check | null>(null);
  const [savedMark, showSaved] = useSavedMark();
  const field = useRef<HTMLInputElement>(null);
  const isBusy = check?.state === 'busy';
  // It can take the focus again once it is enabled.
  useEffect(() => {
    // A disabled input ignores `focus()`, so this waits for the render that ends the busy state.
    // Selecting the rejected key lets the next paste replace it whole.
    if (check?.state !== 'err') return;
    field.current?.focus();
    field.current?.select();
  }, [check]);
  const close = () => {
    setOpen(false);
    setTyped('');
    setCheck(null);
  };
  async function save() {
    const key = typed.trim();
    // A blank entry sends nothing and leaves the current `check` as it is.
    if (!key) return field.current?.focus();
    setCheck({ state: 'busy', text: t('aiDictation.settings.checkingKey', 'La clé est vérifiée') });
    const problem = await onSave(key);
    if (problem) setCheck({ state: 'err', text: problem });
    else {
      // The mark is rendered just in the closed view, so the field has to close for it to be seen.
      close();
      showSaved();
    }
  }
  if (hint && !isOpen)
    return (
      <Group gap="sm">
        <Code>{hint}</Code>
        <Button variant="default" onClick={() => setOpen(true)}>
          {t('tasks.board.aiApiKeyReplace', 'Remplacer la clé')}
        </Button>
        {savedMark}
      </Group>
    );
  return (
    <Stack gap="xs">
      <Group gap="sm" wrap="nowrap">
        <TextInput
          ref={(element) => {
            // One element serves two owners: the focus calls here, and the parent, which may pass
            // a function or an object.
            field.current = element;
            if (typeof inputRef === 'function') inputRef(element);
            else if (inputRef) inputRef.current = element;
          }}
          flex={1}
          ff="monospace"
          placeholder={placeholder}
          aria-label={placeholder}
          autoComplete="off"
          spellCheck={false}
          autoFocus={isOpen}
          disabled={isBusy}
          value={typed}
          onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          data-mantine-stop-propagation={hint ? true : undefined}
          onKeyDown={({ key }) => {
            // Escape needs a stored key to go back to, and is ignored while a check runs.
            if (key === 'Enter') void save();
            if (key === 'Escape' && hint && !isBusy) close();
          }}
        />
        <Button variant="default" disabled={isBusy} onClick={save}>
          {t('tasks.board.aiApiKeySave', 'Enregistrer la clé')}
        </Button>
        {hint && !isBusy && (
          <Button variant="subtle" onClick={close}>
            {t('aiDictation.settings.cancel', 'Annuler')}
          </Button>
        )}
      </Group>
      {check && <CheckLine {...check} />}
    </Stack>
  );
}
