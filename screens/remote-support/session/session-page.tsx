/*
 * Leads one session from the question to the strip, both drawn through a portal into a small
 * window of their own, while this page keeps the state and the `GuestPeer`. One effect creates the
 * peer and opens the window; the other places the window and accepts the request once the user has
 * allowed it. Refusing, stopping and closing the small window all go through the same `stop`. The
 * page closes itself when the back end reports the end or is disconnected.
 */
import { Button, Group, Stack, Text, Title } from '@mantine/core';
import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { onBackEndEvent } from '../../data/bridge.ts';
import { type AnswerOf, makeRequest, useAnswer } from '../../data/operations.ts';
import { Answered } from '../../ui/pages/states.tsx';
import { GuestPeer } from './guest-peer.ts';
import classes from './session.module.css';
import { openOnTop, placeInCorner, placeInMiddle } from './window-on-top.ts';

const QUESTION = { width: 440, height: 210 };
/**
 * Also the opening size when there is no question to ask.
 */
const STRIP = { width: 240, height: 48 };

/** The page of one session: it asks the user, then shares the screen for as long as its strip is shown. */
export function SupportSessionPage() {
  // Asked once: the answer never goes stale in the middle of a session, and a failure isn't
  // retried.
  const request = useAnswer('get-support-request', {}, { staleTime: Number.POSITIVE_INFINITY, retry: false });
  return <Answered by={request}>{(session) => <Session {...session} />}</Answered>;
}

function Session({ operatorLabel, asks }: AnswerOf<'get-support-request'>) {
  const { t } = useTranslation();
  // `stop` is kept with the window because both belong to the same run of the effect, and so to
  // the same peer.
  const [onTop, setOnTop] = useState<{ window: Window; stop(): void } | null>(null);
  // If nothing is to be asked, the session counts as allowed from the first render.
  const [isAllowed, setAllowed] = useState(!asks);

  useEffect(() => {
    let strip: Window | undefined;
    // The browser moves it away while it looks for the screen.
    const captured = () => strip && placeInCorner(strip, STRIP).catch(fail);
    // Created before the window opens, so it is already listening for the offer when the request
    // is accepted.
    const peer = new GuestPeer({ end, captured });
    // Doesn't call `end`: the back end has either announced the end itself or can't be reached.
    const close = () => {
      peer.close();
      window.close();
    };
    // The picture doesn't wait for the back end, which may be busy.
    const stop = () => {
      peer.close();
      end();
    };
    // Without the back end, nobody could stop the session any more.
    const unsubscribe = [onBackEndEvent('support-over', close), onBackEndEvent('disconnected', close)];
    openOnTop(asks ? QUESTION : STRIP)
      .then((opened) => {
        strip = opened;
        // Closing the small window by any means counts as stopping.
        opened.addEventListener('pagehide', stop);
        setOnTop({ window: opened, stop });
      })
      .catch(fail);
    // Runs on unmount too: the capture stops, but the back end isn't told from here.
    return () => {
      for (const each of unsubscribe) each();
      peer.close();
    };
  }, [asks]);

  useEffect(() => {
    if (!onTop) return;
    // While the question is open, the window is only centred. Acceptance is sent after the strip
    // has been placed, so a strip that can't be placed leads to `fail` and not to a session.
    if (!isAllowed) placeInMiddle(onTop.window, QUESTION).catch(fail);
    else
      placeInCorner(onTop.window, STRIP)
        .then(() => makeRequest('accept-support-request', {}))
        .catch(fail);
  }, [onTop, isAllowed]);

  if (!onTop) return null;
  return (
    <>
      <Text p="md">{t('remoteDesktop.session.page', 'Fermer cette fenêtre met fin à l’assistance.')}</Text>
      {createPortal(
        isAllowed ? (
          <Strip stop={onTop.stop} />
        ) : (
          <Question operatorLabel={operatorLabel} allow={() => setAllowed(true)} deny={onTop.stop} />
        ),
        onTop.window.document.body,
      )}
    </>
  );
}

/** Without its strip there is no session. */
const fail = ({ message }: Error) => makeRequest('fail-support-session', { reason: `strip: ${message}` });

function end(): void {
  // It may be over already.
  makeRequest('end-support-session', {}).catch(() => {});
}

/**
 * Defined outside the component so that the ref keeps its identity: React calls it on mounting,
 * whereas an inline function would pull the focus back at each render.
 */
const focus = (element: HTMLElement | null) => element?.focus();

interface QuestionProps {
  /**
   * May be empty; the question then speaks of an unnamed technician.
   */
  operatorLabel: string;
  allow(): void;
  /**
   * Called by Escape as well as by the button.
   */
  deny(): void;
}

function Question({ operatorLabel, allow, deny }: QuestionProps) {
  const { t } = useTranslation();
  return (
    <Stack
      className={classes.question}
      role="alertdialog"
      // On no button: whoever was typing must not answer by accident.
      ref={focus}
      tabIndex={-1}
      aria-labelledby="support-question"
      onKeyDown={({ key }) => key === 'Escape' && deny()}
    >
      <Title order={1} size="h3" id="support-question">
        {t('remoteDesktop.consent.heading', 'Autoriser la prise en main à distance ?')}
      </Title>
      <Text className={classes.who}>
        {operatorLabel
          ? t(
              'remoteDesktop.consent.operator',
              '{{operator}} demande à voir cet écran et à prendre la main sur cet ordinateur.',
              { operator: operatorLabel },
            )
          : t(
              'remoteDesktop.consent.someone',
              'Un technicien de l’assistance demande à voir cet écran et à prendre la main sur cet ordinateur.',
            )}
      </Text>
      <Group justify="flex-end" mt="auto">
        <Button variant="default" onClick={deny}>
          {t('remoteDesktop.consent.deny', 'Refuser')}
        </Button>
        <Button onClick={allow}>{t('remoteDesktop.consent.allow', 'Autoriser')}</Button>
      </Group>
    </Stack>
  );
}

/**
 * Its button closes the peer before the back end is told, so sharing ends even if the back end is
 * slow.
 */
function Strip({ stop }: { stop(): void }) {
  const { t } = useTranslation();
  return (
    <div className={classes.strip}>
      <span className={classes.dot} />
      <Text size="sm" fw={600}>
        {t('remoteDesktop.strip.active', 'Prise en main active')}
      </Text>
      <Button size="compact-sm" color="red" onClick={stop}>
        {t('remoteDesktop.strip.stop', 'Arrêter')}
      </Button>
    </div>
  );
}
