/*
 * Puts the dictation controls into a patient's record. The block waits for the dictation state
 * and, when a speech key exists, mounts a recorder for the patient. The recorder reads slices of
 * one shared dictation engine and shows one of two views: the idle view starts or resumes a
 * recording, the live view shows its state and ends it. Both views list the covered patients and
 * the transcript, and all commands go back to the engine, whose changes cause the next render.
 */
import { ActionIcon, Alert, Anchor, Button, CloseButton, Group, Loader, Pill, Text } from '@mantine/core';
import { IconMicrophone, IconPlayerStopFilled, IconSettings } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { speechLanguageOf } from '#shared/ai/dictation.ts';
import { fullName } from '#shared/documents/people.ts';
import { useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import type { BlockProps } from '../../record/extension-points.ts';
import { Block } from '../../record/page/block.tsx';
import { usePermission } from '../../shell/context.ts';
import { Answered } from '../../ui/pages/states.tsx';
import type { Conversation, DictationChoice } from '../engine/dictation.ts';
import { useDictation } from '../engine/use-dictation.ts';
import classes from './dictation-column.module.css';
import { LanguageMenu, useLanguageName } from './language-menu.tsx';
import { DictationLevelMeter } from './level-meter.tsx';
import { MicProblemText, problemText } from './problems.tsx';
import { RecordedTime } from './recorded-time.tsx';
import { DictationTranscriptView } from './transcript-view.tsx';

/**
 * Exported, so that other modules can link to the same page.
 */
export const SETTINGS_PATH = '/settings/ai-dictation';

/** The `aiDictation` block: starts and finishes a recording, and shows what was understood. */
export function DictationColumn({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  const state = useAnswer('ai-dictation/state', {});
  // Guards both links to the settings. Without the permission the user still reads that a key is
  // needed, but gets no link.
  const maySet = usePermission('settings.access');
  const settingsLabel = t('aiDictation.column.settings', 'Réglages de la dictée');
  return (
    <Block
      title={t('aiDictation.title', 'Dictée')}
      titleColor={item.titleColor}
      actions={
        maySet && (
          <ActionIcon
            size="sm"
            component={Link}
            to={SETTINGS_PATH}
            aria-label={settingsLabel}
            title={settingsLabel}
          >
            <IconSettings size={16} />
          </ActionIcon>
        )
      }
    >
      <Answered by={state}>
        {({ settings, keys }) =>
          keys.speech ? (
            <Recorder
              key={patientId}
              patientId={patientId}
              choice={{
                model: settings.smModel,
                language: speechLanguageOf(settings),
                languageEnhanced: settings.smLanguageEnhanced,
                diarization: settings.smDiarization,
              }}
              canFill={!!keys[settings.aiProvider]}
            />
          ) : (
            <Text c="dimmed">
              {t('aiDictation.column.noKey', 'Pour dicter, il faut une clé du service vocal.')}{' '}
              {maySet && (
                <Anchor component={Link} to={SETTINGS_PATH}>
                  {t('aiDictation.column.addKey', 'Ajouter la clé')}
                </Anchor>
              )}
            </Text>
          )
        }
      </Answered>
    </Block>
  );
}

interface RecorderProps {
  /**
   * The recorder is keyed by this id where it is mounted, so a language picked for one patient is
   * dropped when another is shown.
   */
  patientId: number;
  /**
   * The defaults from the settings. A language picked in the recorder takes precedence over the
   * one in here.
   */
  choice: DictationChoice;
  /**
   * True when there is a key for the chosen AI provider. It changes only the introduction: without
   * it, the text promises a transcript and no filled fields.
   */
  canFill: boolean;
}

/**
 * Chooses between the idle and the live view. All hooks stand before that choice, because React
 * needs the same hooks on each render.
 */
function Recorder({ patientId, choice, canFill }: RecorderProps) {
  const { t } = useTranslation();
  const dictation = useDictation();
  // The conversation that includes this patient, which may have been started for another one. It
  // can be missing, so the code below tests it before use.
  const conversation = useSlice(dictation, () => dictation.conversationOf(patientId));
  // True while some other conversation is live. The test for a present liveId matters: without it,
  // an idle engine would differ from an existing conversation's id and block the buttons.
  const liveElsewhere = useSlice(dictation, ({ liveId }) => !!liveId && liveId !== conversation?.id);
  const micProblem = useSlice(dictation, (state) => state.micProblem);
  // What was chosen here counts for this patient's next start.
  const [language, setLanguage] = useState<string | null>(null);
  // The counterpart of liveElsewhere: with a live id, exactly one of the two is true; without one,
  // both are false.
  const isLive = useSlice(dictation, ({ liveId }) => !!liveId && liveId === conversation?.id);

  const nameOf = useLanguageName();

  if (!conversation || !isLive) {
    // A second recording can't start while another is live, nor while this conversation is still
    // ending.
    const isBlocked = liveElsewhere || conversation?.status === 'ending';
    // All open patients join a recording. Another patient's visit must not run into this one's.
    const own = conversation?.startedFor === patientId ? conversation : undefined;
    // Starts a new conversation even if one exists. The language picked here wins; without a pick,
    // the one from the settings applies.
    const start = () => dictation.start(patientId, { ...choice, language: language ?? choice.language });
    // Called only from buttons that appear when a conversation exists, hence the non-null
    // assertions.
    const resume = () => {
      // In one's own conversation a pick was applied at once. In one started for another patient
      // it was only remembered, so it has to be handed over before resuming.
      if (!own && language) dictation.setLanguage(conversation!.id, language);
      dictation.resume(conversation!.id);
    };
    // The pick is remembered for the next start. It also changes the conversation at once if that
    // was started for this patient; a conversation from another patient's visit stays untouched
    // until it is resumed.
    const pickLanguage = (code: string) => {
      setLanguage(code);
      if (own) dictation.setLanguage(own.id, code);
    };
    // The label moves between two buttons. With an own conversation the main button resumes and
    // the subtle one starts anew; with another patient's it is the other way round, so the main
    // button doesn't continue a foreign visit.
    const resumeLabel = t('aiDictation.column.resume', 'Reprendre');
    return (
      <>
        <Group gap="xs" my="xs">
          <Button
            variant="default"
            leftSection={<IconMicrophone size={16} />}
            disabled={isBlocked}
            onClick={own ? resume : start}
          >
            {own ? resumeLabel : t('aiDictation.column.start', 'Dicter')}
          </Button>
          {conversation && (
            <Button variant="subtle" disabled={isBlocked} onClick={own ? start : resume}>
              {own ? t('aiDictation.column.startNew', 'Nouvelle dictée') : resumeLabel}
            </Button>
          )}
          <LanguageMenu
            model={conversation?.model ?? choice.model}
            current={own?.language ?? language ?? choice.language}
            onPick={pickLanguage}
          />
        </Group>
        {micProblem && <MicProblemText problem={micProblem} />}
        {liveElsewhere && (
          <Text size="xs" c="dimmed">
            {t('aiDictation.toast.finishOtherFirst', 'Terminez d’abord la dictée en cours.')}
          </Text>
        )}
        {conversation && (
          <>
            <Patients conversation={conversation} />
            <DictationTranscriptView conversation={conversation} />
          </>
        )}
        {!conversation && !liveElsewhere && (
          <Text c="dimmed">
            {canFill
              ? t(
                  'aiDictation.column.intro',
                  'Parlez pendant la visite : les champs se remplissent ensuite avec ✦.',
                )
              : t(
                  'aiDictation.column.introTranscript',
                  'Parlez pendant la visite : vos paroles s’écrivent ici.',
                )}
          </Text>
        )}
      </>
    );
  }

  // From here on the conversation exists and is live. Live includes the status "error": then a
  // resume button replaces the clock and the level meter, and finishing remains possible. While
  // connecting, a set runningSince tells a lost connection from the first one, and only the lost
  // one brings the yellow notice.
  const { id, status, problem, isSilent, isOakRefused, runningSince } = conversation;
  return (
    <>
      <Group gap="xs" my="xs">
        {status === 'error' ? (
          <Button
            variant="default"
            size="compact-sm"
            leftSection={<IconMicrophone size={16} />}
            onClick={() => dictation.resume(id)}
          >
            {t('aiDictation.column.resume', 'Reprendre')}
          </Button>
        ) : (
          <span className={classes.recording}>
            {status === 'connecting' ? <Loader size={12} /> : <span className={classes.dot} />}
            <RecordedTime conversation={conversation} />
            <DictationLevelMeter />
          </span>
        )}
        <Button
          variant="default"
          size="compact-sm"
          leftSection={<IconPlayerStopFilled size={14} />}
          onClick={() => void dictation.finish(id)}
        >
          {t('aiDictation.column.finish', 'Terminer')}
        </Button>
        <LanguageMenu
          model={conversation.model}
          current={conversation.language}
          onPick={(code) => {
            // Remembered as well as applied, so that this patient's next new dictation starts in
            // the same language.
            setLanguage(code);
            dictation.setLanguage(id, code);
          }}
        />
      </Group>
      {problem && <Notice color="red">{problemText(problem)}</Notice>}
      {status === 'connecting' && runningSince && (
        <Notice color="yellow">
          {t('aiDictation.column.reconnecting', 'Connexion perdue. Parlez : une minute de voix est gardée.')}
        </Notice>
      )}
      {isOakRefused && (
        <Notice color="yellow">
          {t(
            'aiDictation.column.oakRefused',
            'Pour l’instant, le service n’écrit qu’une langue : {{language}}.',
            { language: nameOf(conversation.language) },
          )}
        </Notice>
      )}
      {isSilent && (
        <Notice color="yellow">
          {t('aiDictation.column.silent', 'On n’entend rien. Vérifiez le microphone.')}
        </Notice>
      )}
      <Patients conversation={conversation} />
      <DictationTranscriptView conversation={conversation} />
    </>
  );
}

/**
 * The alert role lets screen readers announce a notice when it appears during the recording.
 */
const Notice = ({ color, children }: { color: string; children: ReactNode }) => (
  <Alert color={color} p="xs" mb="xs" role="alert">
    {children}
  </Alert>
);

/** Whom the recording covers. Their first name, age and sex go to the model. */
function Patients({ conversation: { patients } }: { conversation: Conversation }) {
  const { t } = useTranslation();
  const dictation = useDictation();
  // With a single patient there is nothing to tell apart. Hiding the list also means that the last
  // patient can't be taken out here.
  if (patients.length < 2) return null;
  return (
    <Group gap="xs" mb="xs">
      <Text size="xs" c="dimmed">
        {t('aiDictation.column.patients', 'Cette dictée concerne')}
      </Text>
      {patients.map((id) => (
        <PatientPill key={id} patientId={id} takeOut={() => dictation.takeOut(id)} />
      ))}
    </Group>
  );
}

/**
 * A component per patient, because each one calls a hook to read its own patient; the number of
 * pills may change between renders.
 */
function PatientPill({ patientId, takeOut }: { patientId: number; takeOut(): void }) {
  const { t } = useTranslation();
  const { data: patient } = usePatient(patientId);
  // The dots stand in for the name until the patient is read. The button's label uses them too,
  // and it works in the meantime.
  const name = patient ? fullName(patient) : '…';
  const label = t('aiDictation.column.takeOut', 'Retirer {{name}}', { name });
  return (
    <Pill className={classes.patient}>
      {name}
      <CloseButton size="xs" aria-label={label} title={label} onClick={takeOut} />
    </Pill>
  );
}
