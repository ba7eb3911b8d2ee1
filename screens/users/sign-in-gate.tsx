/*
 * Asks the server whether a sign-in is needed and shows either the wrapped page or an invitation
 * to sign in, from which the password prompt opens.
 */
import { Button } from '@mantine/core';
import { type PropsWithChildren, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { WorkspacePage } from '../ui/pages/layouts.tsx';
import { Empty, Loading } from '../ui/pages/states.tsx';
import { PasswordPrompt } from './password-prompt.tsx';

/** Stands in for a page of the whole practice while nobody is signed in. */
export function SignInGate({ children }: PropsWithChildren) {
  const { t } = useTranslation();
  const mustSignIn = useAnswer('must-sign-in', {});
  const [isAsking, setAsking] = useState(false);
  // Waits for the first answer, so that neither the page nor the invitation flashes up too early.
  if (mustSignIn.isLoading) return <Loading />;
  if (!mustSignIn.data) return children;
  // Serves both cancelling and success. It only hides the prompt: the page appears once
  // 'must-sign-in' no longer answers true.
  const close = () => setAsking(false);
  return (
    <WorkspacePage>
      <Empty
        action={<Button onClick={() => setAsking(true)}>{t('multiDb.enterPassword', 'S’identifier')}</Button>}
      >
        {t('multiDb.signInFirst', 'Identifiez-vous pour ouvrir cette page.')}
      </Empty>
      {isAsking && <PasswordPrompt onClose={close} onOpen={close} />}
    </WorkspacePage>
  );
}
