import { Button, Group, Textarea } from '@mantine/core';
import { useState } from 'react';
import { isCompleteSecret, normalizeSecret } from '#shared/backup.ts';
import { errorText } from '../data/refusals.ts';

/** Asks again for a phrase or password that another computer sealed. A new one makes the noted one useless, so the user chooses. */
export function SealedSecretForm({
  label,
  error,
  keepLabel,
  newLabel,
  onChoose,
}: {
  label: string;
  error: Error | null;
  keepLabel: string;
  newLabel: string;
  /** Without a secret, a new one is wanted. */
  onChoose(secret?: string): void;
}) {
  const [typed, setTyped] = useState('');
  const secret = normalizeSecret(typed);
  return (
    <>
      <Textarea
        label={label}
        description={errorText(error)}
        spellCheck={false}
        autoComplete="off"
        value={typed}
        onChange={(event) => setTyped(event.currentTarget.value)}
      />
      <Group gap="sm">
        <Button variant="default" disabled={!isCompleteSecret(secret)} onClick={() => onChoose(secret)}>
          {keepLabel}
        </Button>
        <Button variant="subtle" onClick={() => onChoose()}>
          {newLabel}
        </Button>
      </Group>
    </>
  );
}
