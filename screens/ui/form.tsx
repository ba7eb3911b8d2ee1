import { Button, Group, Stack } from '@mantine/core';
import type { FormEvent, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

interface Props {
  /** The deed as a verb, on the button that Enter presses. */
  submit: string;
  onSubmit(): void;
  /** All that is needed is there. */
  isComplete?: boolean;
  /** It is being done: nobody does it twice, or turns back. */
  isBusy?: boolean;
  onCancel?(): void;
  /** Another way on, before the button. */
  beside?: ReactNode;
  children: ReactNode;
}

/** Fields that are sent together, over their buttons. */
export function Form({
  submit,
  onSubmit,
  isComplete = true,
  isBusy = false,
  onCancel,
  beside,
  children,
}: Props) {
  const { t } = useTranslation();
  const send = (event: FormEvent) => {
    event.preventDefault();
    // Around a dialog there may lie another form.
    event.stopPropagation();
    if (isComplete && !isBusy) onSubmit();
  };
  return (
    <form onSubmit={send}>
      <Stack>
        {children}
        <Group justify="end">
          {beside}
          {onCancel && (
            <Button variant="default" disabled={isBusy} onClick={onCancel}>
              {t('ui.cancel', 'Annuler')}
            </Button>
          )}
          <Button type="submit" disabled={!isComplete} loading={isBusy}>
            {submit}
          </Button>
        </Group>
      </Stack>
    </form>
  );
}
