/*
 * Decides from the shared connection problem what covers the page: a search for the lost server, a
 * plain wait for the back end, or one of two password prompts. Each way out that succeeds ends in
 * `goOn`, which clears the problem and has all queries fetched again. `LostServer` looks for the
 * server in a loop and may come upon another computer with the doctor's data, which it offers as a
 * choice. `Waiting` is the shared dialog and holds itself back for a moment.
 */
import { Button, Group, Loader, Text } from '@mantine/core';
import { type ReactNode, use, useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { onBackEndEvent } from '../data/bridge.ts';
import {
  clearAccountProblem,
  setConnectionProblem,
  useConnectionProblem,
} from '../data/connection-problem.ts';
import { notifyError } from '../data/notifications.ts';
import { makeRequest, queryClient, useAction, WindowDoctor } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { LeaveButton } from '../shell/leave-button.tsx';
import { openDoctorOf } from '../shell/page.ts';
import { awaitFieldBehindDialog } from '../ui/pages/awaited-page.ts';
import { useDelayElapsed } from '../ui/pages/delay-elapsed.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { PasswordPrompt } from '../users/password-prompt.tsx';
import { asksForPassword, type OtherServer, otherServerOf, useOtherServerWords } from './other-server.ts';
import { ServerPasswordPrompt } from './server-password-prompt.tsx';

/** Covers the page while its data can't be reached. The page stays mounted, with everything typed. */
export function ServerConnectionWatchdog() {
  const { t } = useTranslation();
  const problem = useConnectionProblem();
  const doctor = openDoctorOf(useInstallation());
  // Clears the cover and marks every query as outdated, since the data may have changed while the
  // server was away. It is kept stable with `useCallback` because the effects here and in
  // `LostServer` depend on it: a new function on each render would start the search over again.
  const goOn = useCallback(() => {
    setConnectionProblem(null);
    void queryClient.invalidateQueries();
  }, []);

  // A problem belongs to the account that met it.
  const account = doctor?.codePrestataire;
  // The function is returned, not called: React runs it as cleanup when the account changes or
  // closes. The next account so doesn't begin with the problem of the previous one.
  useEffect(() => {
    if (account) return clearAccountProblem;
  }, [account]);
  // His own server may be back, or somebody has typed its password in another window.
  const isLost = problem === 'server' || problem === 'token';
  // Listens only while the server or its password is missing. The event names a doctor, and one
  // for another account than the open one is ignored.
  useEffect(() => {
    if (isLost) return onBackEndEvent('reconnected', (back) => back === account && goOn());
  }, [isLost, account, goOn]);

  if (problem === 'server' && doctor) return <LostServer onFound={goOn} />;
  if (problem === 'backEnd')
    return (
      <Waiting>
        {t('connection.backEnd', 'Vuzo ne répond pas. Si cela dure, fermez-le et ouvrez-le de nouveau.')}
      </Waiting>
    );
  if (problem === 'password' && doctor) return <PasswordPrompt doctor={doctor} onOpen={goOn} />;
  if (problem === 'token' && doctor) return <ServerPasswordPrompt doctor={doctor} onConnected={goOn} />;
  return null;
}

/**
 * Milliseconds between an answer and the next look. The pause begins after the answer, so a slow
 * request isn't overtaken by the next one of the same loop.
 */
const LOOK_AGAIN = 2_000;

/** Polls the known address every two seconds, and scans the network at first and on request. */
function LostServer({ onFound }: { onFound(): void }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const installation = useInstallation();
  const { isServiceClient } = installation;
  // True for the first look, and again after a click on the search button, which also shows it as
  // loading.
  const [everywhere, setEverywhere] = useState(true);
  const [other, setOther] = useState<OtherServer>();
  const [isAsked, ask] = useState(false);
  const words = useOtherServerWords();
  const connect = useAction('connect-doctor', {
    onSuccess: onFound,
    // For a missing password `other` is kept, because the prompt needs its address. After any
    // other error it is forgotten, so the dialog returns to plain waiting and the search can be
    // offered again.
    onError(error) {
      if (asksForPassword(error)) return ask(true);
      setOther(undefined);
      notifyError(error);
    },
  });
  // One loop for each value of `everywhere`. It starts with a scan; if that finds nothing, the
  // state turns false, the cleanup ends this loop and a new one asks the known address at once,
  // then after every pause.
  useEffect(() => {
    let timer = 0;
    let over = false;
    const look = async (whole: boolean) => {
      // An error counts as not found, so the loop goes on. If it carries another server, that one
      // is remembered for the dialog, but isn't connected to without a click.
      const found = await makeRequest('find-server', { everywhere: whole }, doctor).catch((error) => {
        if (!over && otherServerOf(error)) setOther(otherServerOf(error));
        return false;
      });
      // The request itself isn't cancelled, so an answer may arrive after the cleanup. It must
      // then neither report success nor set a new timer.
      if (over) return;
      if (found) return onFound();
      setEverywhere(false);
      // The last argument is handed to `look`: repeated looks don't scan the network. If
      // `everywhere` has just changed, the cleanup clears this timer.
      timer = window.setTimeout(look, LOOK_AGAIN, false);
    };
    void look(everywhere);
    return () => {
      over = true;
      clearTimeout(timer);
    };
  }, [everywhere, doctor, onFound]);

  const account = openDoctorOf(installation);
  // Replaces only what is drawn. The loop above goes on behind the prompt, so the doctor's own
  // server can still be found meanwhile.
  if (isAsked && other && account)
    return (
      <ServerPasswordPrompt
        doctor={account}
        address={other.address}
        onClose={() => ask(false)}
        onConnected={onFound}
      />
    );
  return (
    <Waiting
      actions={
        <>
          <LeaveButton />
          {/* The server is this very computer. Its account page has the action that helps. */}
          {!isServiceClient && !other && (
            <Button loading={everywhere} onClick={() => setEverywhere(true)}>
              {t('connection.search', 'Chercher sur le réseau')}
            </Button>
          )}
          {other && doctor && (
            <Button
              variant="default"
              loading={connect.isPending}
              onClick={() => connect.mutate({ doctor, addresses: [other.address] })}
            >
              {words.goOn}
            </Button>
          )}
        </>
      }
    >
      {[
        other && words.explain(other),
        !other &&
          t(
            'connection.server',
            'Le serveur du cabinet ne répond pas. Vuzo continue dès qu’il est de retour ; vos saisies restent en place.',
          ),
        isServiceClient &&
          t(
            'connection.ownService',
            'Si cela dure, choisissez « Changer de compte » : un bouton y rouvre le cabinet.',
          ),
      ]
        .filter(Boolean)
        .join(' ')}
    </Waiting>
  );
}

/** Appears only if the problem lasts, so that a short one goes unnoticed. */
function Waiting({ children, actions }: { children: string; actions?: ReactNode }) {
  // A problem that is over after 500 ms removes this component before the 800 ms have passed, and
  // no dialog opens.
  const lasts = useDelayElapsed(800);
  useEffect(() => {
    if (lasts) awaitFieldBehindDialog();
  }, [lasts]);
  return (
    <Dialog opened={lasts}>
      {/* It comes while somebody types: his next Enter must press no button. */}
      <Group
        wrap="nowrap"
        align="start"
        role="alert"
        data-autofocus
        tabIndex={-1}
        style={{ outline: 'none' }}
      >
        <Loader size="sm" mt={2} />
        <Text>{children}</Text>
      </Group>
      {actions && (
        <Group justify="end" mt="lg">
          {actions}
        </Group>
      )}
    </Dialog>
  );
}
