/*
 * Runs the spell checker while the settings enable it, and renders nothing but the popup. A Judge
 * holds the verdicts for one dictionary, a Marks built on it watches the page, and the popup works
 * with both. The doctor's own words reach the judge separately, so a change to them only needs a
 * new drawing, not new verdicts.
 */
import { notifications } from '@mantine/notifications';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { connectionProblemOf } from '../data/connection-problem.ts';
import { useRequest } from '../data/operations.ts';
import { Judge } from './judge.ts';
import { Marks } from './marks.ts';
import { useSpellcheckSettings } from './settings.ts';
import { SuggestionsPopup } from './suggestions-popup.tsx';

/**
 * Underlines misspelt words in the fields marked with `data-spellcheck-field`, and suggests corrections. It works on
 * the page from outside, so a field needs nothing but its mark.
 */
export function SpellChecker() {
  const { settings, dictionary } = useSpellcheckSettings();
  // The key rebuilds everything when the dictionary changes: the judge keeps asking in the
  // language of its first render, and its verdicts hold for that language alone.
  return settings?.enabled && <Checking key={dictionary} language={dictionary} ownWords={settings.words} />;
}

interface Props {
  language: ReturnType<typeof useSpellcheckSettings>['dictionary'];
  ownWords: readonly string[];
}

function Checking({ language, ownWords }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const [judge] = useState(
    () => new Judge((words) => request('check-spelling', { language, words }), notifyStopped),
  );
  const [marks, setMarks] = useState<Marks>();

  function notifyStopped(error: unknown) {
    // The window says so itself when the server is away.
    if (connectionProblemOf(error)) return;
    const message = t(
      'spellcheck.loadError',
      'La correction n’a pas pu démarrer : les fautes ne sont pas soulignées.',
    );
    notifications.show({ id: 'spellcheck', color: 'red', message, autoClose: false, role: 'alert' });
  }

  useEffect(() => {
    const started = new Marks(judge);
    setMarks(started);
    return () => started.stop();
  }, [judge]);
  // On mount marks is still undefined, so only the words are taken over; the run after setMarks
  // draws.
  useEffect(() => {
    judge.accept(ownWords);
    marks?.drawAll();
  }, [judge, marks, ownWords]);

  return (
    marks && (
      <SuggestionsPopup
        judge={judge}
        marks={marks}
        suggest={(word) => request('suggest-spelling', { language, word })}
      />
    )
  );
}
