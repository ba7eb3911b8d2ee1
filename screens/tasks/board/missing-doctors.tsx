/*
 * Shows a warning for each doctor whose tasks couldn't be loaded, and one for each archived doctor
 * with the count of open tasks. A refusal for a wrong password leads to the password prompt, any
 * other error to a new try for that doctor alone. When the prompt calls `onOpen`, `retryAll`
 * closes it and fetches all missing doctors again.
 */
import { Alert, Button } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { PasswordPrompt } from '../../users/password-prompt.tsx';
import type { Board } from '../data/board.ts';

/** Says whose tasks a page lacks, and what can be done about it. */
export function MissingDoctors({ board }: { board: Board }) {
  const { t } = useTranslation();
  // One flag for all the alerts, because they share a single prompt; it doesn't record whose
  // button was pressed.
  const [isSigningIn, setIsSigningIn] = useState(false);
  const retryAll = () => {
    setIsSigningIn(false);
    // Starts the fetches side by side without waiting. A doctor who still fails stays in
    // `board.missing` and so keeps an alert.
    for (const { refetch } of board.missing) void refetch();
  };
  return (
    <>
      {board.missing.map(({ doctor, name, error, refetch }) => (
        <Alert key={doctor} color="yellow" mb="sm">
          {t('tasks.board.missingDoctor', 'Les tâches de {{name}} manquent : {{why}}', {
            name,
            why: errorText(error),
          })}{' '}
          {isCode(error, 'invalid_user_password') ? (
            <Button size="compact-sm" variant="subtle" onClick={() => setIsSigningIn(true)}>
              {t('multiDb.enterPassword', 'S’identifier')}
            </Button>
          ) : (
            <Button size="compact-sm" variant="subtle" onClick={() => void refetch()}>
              {t('ui.retry', 'Réessayer')}
            </Button>
          )}
        </Alert>
      ))}
      {board.archived.map(({ doctor, name, count }) => (
        <Alert key={doctor} color="yellow" mb="sm">
          {t(
            'tasks.board.archivedDoctor',
            '{{name}} (archivé) : tâches ouvertes dans son compte : {{count}}',
            { name, count },
          )}
        </Alert>
      ))}
      {isSigningIn && <PasswordPrompt onClose={() => setIsSigningIn(false)} onOpen={retryAll} />}
    </>
  );
}

/**
 * Errors that aren't a `Refusal` never match, so they get the retry button.
 */
const isCode = (error: unknown, code: string) => error instanceof Refusal && error.code === code;
