/*
 * Runs an import as two forms in turn: the first takes a password and opens a file, the second
 * shows the preview with its open questions and applies it. preview decides which form stands
 * there, and its sessionId ties the preview-import and apply-import requests to the file that
 * open-import opened. The answers to the questions gather in choices and go out with the next
 * request. useImportSession holds the session's id apart from the preview, so that leaving the
 * page can still close it. After success the outcome appears above the first form.
 */
import { Button, PasswordInput, Switch, Text } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { EXCHANGE_PASSWORD_LENGTH } from '#shared/exchange.ts';
import { type AnswerOf, type InputOf, useAction, useRequest } from '../data/operations.ts';
import { ExplainedError, refusalText } from '../data/refusals.ts';
import { Form } from '../ui/forms/form.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Failed } from '../ui/pages/states.tsx';
import { WorkProgress } from '../ui/pages/work-progress.tsx';
import { EarlierImports } from './earlier-imports.tsx';
import { FixedDataConflicts } from './fixed-data-conflicts.tsx';
import { ImportOutcome } from './import-outcome.tsx';
import { ImportSummary } from './import-summary.tsx';
import { UnsurePeople } from './unsure-people.tsx';
import { isCancelled, steps } from './words.ts';

export type ImportPreview = Exclude<AnswerOf<'open-import'>, { cancelled: true }>;
export type ImportChoices = Required<Pick<InputOf<'apply-import'>['options'], 'fixedDataChoices' | 'people'>>;

const undecided: ImportChoices = { fixedDataChoices: {}, people: {} };

/** Opens a package, shows what it would change, and takes it in. */
export function ImportSteps() {
  const { t } = useTranslation();
  const [password, setPassword] = useState('');
  const [neverOverwrite, setNeverOverwrite] = useState(false);
  const [preview, setPreview] = useState<ImportPreview | null>(null);
  const [choices, setChoices] = useState(undecided);
  const [error, setError] = useState<Error | null>(null);
  const session = useImportSession();
  const quiet = {
    gcTime: 0,
    // Whoever cancels doesn't need to hear that it failed.
    onError: (failure: Error) => setError(isCancelled(failure) ? null : failure),
  };
  const open = useAction('open-import', quiet);
  const again = useAction('preview-import', quiet);
  const apply = useAction('apply-import', quiet);
  const isBusy = open.isPending || again.isPending || apply.isPending;

  async function openFile() {
    setError(null);
    apply.reset();
    if (password.length < EXCHANGE_PASSWORD_LENGTH) {
      setError(new ExplainedError(refusalText('passwordTooShort')!));
      return;
    }
    // At most one session is held, so an older one is closed before the next one opens.
    await session.close();
    const answer = await open.mutateAsync({ password, options: { neverOverwrite } }).catch(() => null);
    // Three ways end here: the request failed, which onError has already shown, the user
    // cancelled, or the page was left while the file was opening. In the last case keep has closed
    // the session itself.
    if (!answer || 'cancelled' in answer || !(await session.keep(answer.sessionId))) return;
    setChoices(undecided);
    setPreview(answer);
  }
  async function changeOverwriting(checked: boolean) {
    setNeverOverwrite(checked);
    if (!preview) return;
    setError(null);
    // checked is used because neverOverwrite still holds the old value in this render.
    const options = { neverOverwrite: checked, ...choices };
    const answer = await again.mutateAsync({ sessionId: preview.sessionId, options }).catch(() => null);
    if (answer) setPreview(answer);
  }
  async function takeIn() {
    setError(null);
    const options = { neverOverwrite, ...choices };
    // On failure the preview, the choices and the session stay, so the user can send the same form
    // again.
    const answer = await apply.mutateAsync({ sessionId: preview!.sessionId, options }).catch(() => null);
    if (!answer) return;
    // No close request follows a successful import; dropping the id keeps the page from sending
    // one when it is left.
    session.forget();
    setPreview(null);
    setPassword('');
  }
  async function giveUp() {
    setError(null);
    setPreview(null);
    await session.close();
  }

  const overwriting = (
    <Switch
      checked={neverOverwrite}
      // Enter goes on from here.
      autoFocus={preview !== null}
      disabled={isBusy}
      label={t('dataExchange.neverOverwrite', 'Ne rien modifier de ce qui existe ici')}
      description={t('dataExchange.neverOverwriteHint', 'Seules les données nouvelles sont ajoutées.')}
      onChange={({ currentTarget }) => changeOverwriting(currentTarget.checked)}
    />
  );
  // The key changes with isBusy and error, for example from "false null" to "true null" when a
  // request starts. React then mounts a new div and calls scrollUp again; with a constant key it
  // would run only once for each form.
  const head = (
    <>
      <div key={`${isBusy} ${error}`} ref={scrollUp} hidden />
      {isBusy && <WorkProgress work="data-exchange" steps={steps} />}
      {error && <Failed error={error} />}
    </>
  );
  // The two forms have different keys, so React builds the second one anew. The switch needs that,
  // because autoFocus takes effect only on mounting.
  if (!preview)
    return (
      <Form
        key="open"
        isPage
        guard={false}
        submit={t('dataExchange.openButton', 'Choisir le fichier…')}
        isBusy={isBusy}
        onSubmit={openFile}
      >
        {head}
        {apply.data && <ImportOutcome outcome={apply.data} />}
        <Section title={t('dataExchange.received', 'Fichier reçu')}>
          <PasswordInput
            required
            name="password"
            autoComplete="off"
            label={t('dataExchange.password', 'Mot de passe')}
            value={password}
            onChange={({ currentTarget }) => setPassword(currentTarget.value)}
          />
          {overwriting}
          <Text c="dimmed">
            {t(
              'dataExchange.openHint',
              'Vous voyez d’abord ce que le fichier changerait. Rien n’est importé avant votre accord.',
            )}
          </Text>
        </Section>
        <EarlierImports />
      </Form>
    );
  return (
    <Form
      key="apply"
      isPage
      guard={false}
      submit={t('dataExchange.import', 'Importer')}
      isBusy={isBusy}
      beside={
        <Button variant="default" disabled={isBusy} onClick={giveUp}>
          {t('dataExchange.giveUp', 'Ne pas importer')}
        </Button>
      }
      onSubmit={takeIn}
    >
      {head}
      <ImportSummary preview={preview}>{overwriting}</ImportSummary>
      <UnsurePeople
        people={preview.leftPeople}
        answers={choices.people}
        onChange={(people) => setChoices({ ...choices, people })}
      />
      <FixedDataConflicts
        conflicts={preview.fixedDataConflicts}
        answers={choices.fixedDataChoices}
        onChange={(fixedDataChoices) => setChoices({ ...choices, fixedDataChoices })}
      />
    </Form>
  );
}

/** Progress and outcome stand at the top, the button that leads to them may have been reached from far below. */
const scrollUp = (top: HTMLElement | null) => {
  requestAnimationFrame(() => {
    // Which ancestor scrolls isn't known here, so each one up to the root is set to 0. React also
    // calls the ref with null when the div goes, and then the loop ends at once.
    for (let box = top?.parentElement; box; box = box.parentElement) box.scrollTop = 0;
  });
};

/** The records lie unpacked as long as the session is open, so the page closes it when it is left. */
function useImportSession() {
  const request = useRequest();
  const id = useRef<string | null>(null);
  const isShown = useRef(true);
  const closeOne = (sessionId: string) => request('close-import', { sessionId }).catch(() => {});
  const close = async () => {
    const open = id.current;
    // The id goes before the request is sent, so a second call during the wait finds null and
    // sends nothing.
    id.current = null;
    if (open) await closeOne(open);
  };
  useEffect(() => {
    // Set again here because React's strict mode runs the cleanup once and then the effect a
    // second time on the same refs.
    isShown.current = true;
    return () => {
      isShown.current = false;
      void close();
    };
  }, []);
  return {
    close,
    forget: () => {
      id.current = null;
    },
    /** Returns false if the page was left meanwhile. */
    async keep(sessionId: string): Promise<boolean> {
      // A cleanup that ran before the id arrived had nothing to close, so the late session is
      // closed here.
      if (isShown.current) id.current = sessionId;
      else await closeOne(sessionId);
      return isShown.current;
    },
  };
}
