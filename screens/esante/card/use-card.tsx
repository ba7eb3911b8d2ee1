/*
 * Runs requests that depend on the doctor's card and repairs what they lack along the way. A
 * refused request is matched by its code to a dialog, the answer is sent to the backend, and the
 * request is repeated with the same input. Cancelling a dialog ends the run quietly, while errors
 * that no dialog covers are shown as a notification. The dialogs are promises around modals, and
 * one PIN dialog is shared by all runs in the module.
 */
import { Button, Group, PasswordInput, Stack, Text } from '@mantine/core';
import { modals } from '@mantine/modals';
import i18next from 'i18next';
import { type FormEvent, type ReactNode, use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { demoAccess } from '#shared/demo-access.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { makeRequest, WindowDoctor } from '../../data/operations.ts';
import { EHealthIdForm } from '../../doctors/health-id-form.tsx';
import { useInstallation } from '../../shell/context.ts';
import { openDoctorOf } from '../../shell/page.ts';

/**
 * A request that needs the doctor's card: `const { run, isRunning } = useCardTask((id) => request(…))`. It asks for the
 * PIN, and for whatever else is missing, and then goes on. `run` resolves to null if that was refused or failed.
 */
export function useCardTask<Input extends unknown[], Answer>(task: (...input: Input) => Promise<Answer>) {
  // Read during the render, because `use` can't be called from the async code below, which gets
  // the doctor as an argument.
  const doctor = use(WindowDoctor);
  const isDemo = openDoctorOf(useInstallation())?.isDemo ?? false;
  // A count and not a flag, since runs can overlap: when one of two ends, the count falls from 2
  // to 1 and `isRunning` stays true.
  const [running, setRunning] = useState(0);
  const run = async (...input: Input): Promise<Answer | null> => {
    setRunning((count) => count + 1);
    try {
      // One run may need several rounds, for example first the card, then the PIN, then the PIN
      // again if it was wrong. The loop ends with an answer, a cancelled dialog or a thrown error.
      // So `task` must bear being called repeatedly with the same input.
      for (;;) {
        try {
          // Without `await` here, a rejection would leave the function without reaching the inner
          // `catch`, and nothing would be asked.
          return await task(...input);
        } catch (error) {
          if (!(await settle(error, doctor, isDemo))) return null;
        }
      }
    } catch (error) {
      // Also catches failures of the requests that `settle` makes itself, such as sending the PIN.
      // These end the run and are not asked about again.
      notifyError(error);
      return null;
    } finally {
      setRunning((count) => count - 1);
    }
  };
  return { run, isRunning: running > 0 };
}

/** Asks for what the request lacks. Returns whether to try again, and throws what no answer can mend. */
async function settle(error: unknown, doctor: string | undefined, isDemo: boolean): Promise<boolean> {
  // Only a refusal carries a code that can be acted on; anything else goes to the notification in
  // `run`.
  if (!(error instanceof Refusal)) throw error;
  const { code, detail } = error;
  if (code === 'esante_pin_needed' || code === 'esante_pin_wrong') {
    // The first run to get here opens the dialog and sets its `isWrong` text; others await the
    // same promise. It is cleared once answered, so that a later wrong PIN opens a new dialog.
    waitingPin ??= askPin({ isWrong: code === 'esante_pin_wrong', isDemo }).finally(() => {
      waitingPin = null;
    });
    const pin = await waitingPin;
    if (pin) await makeRequest('enter-esante-pin', { pin }, doctor);
    return pin !== null;
  }
  if (code === 'esante_card_unknown') {
    // The cast is unchecked: this code relies on the refusal carrying `cards` in its detail.
    const card = await askCard(detail.cards as FoundCard[]);
    if (card) await makeRequest('keep-esante-card', { card }, doctor);
    return card !== null;
  }
  // The form in this dialog does the saving, so no request follows here, unlike for the PIN and
  // the card.
  if (code === 'esante_health_id_missing') return askHealthId(doctor);
  // Once the message is read, the page that it names opens.
  if (code === 'esante_middleware_missing')
    setTimeout(() => makeRequest('open-card-software-page', {}, doctor).catch(notifyError), 4000);
  throw error;
}

/** Actions that are started meanwhile get the same answer. */
let waitingPin: Promise<string | null> | null = null;

/**
 * Turns a modal into a promise that gives the answer, or null if it is closed without one.
 * `question` is called while the modal is being opened, before `id` is set, so it may call
 * `answer` only later, from an event.
 */
function ask<Answer>(title: string, question: (answer: (given: Answer | null) => void) => ReactNode) {
  return new Promise<Answer | null>((resolve) => {
    const id = modals.open({
      title,
      closeButtonProps: { 'aria-label': i18next.t('ui.close', 'Fermer') },
      onClose: () => resolve(null),
      children: question((given) => {
        // Must come before the closing, which can run `onClose`: a promise settles once, so the
        // null from there is then ignored. The other way round, an answer could be lost as null.
        resolve(given);
        modals.close(id);
      }),
    });
  });
}

interface PinOptions {
  isWrong: boolean;
  isDemo: boolean;
}

const askPin = (options: PinOptions) =>
  ask<string>(i18next.t('pinCodeModal.title', 'Code PIN de la carte'), (answer) => (
    <PinQuestion {...options} onAnswer={answer} />
  ));

function PinQuestion({ isWrong, isDemo, onAnswer }: PinOptions & { onAnswer(pin: string | null): void }) {
  const { t } = useTranslation();
  const [pin, setPin] = useState('');
  // Enter and the button both arrive here. Surrounding spaces are removed, so " 12 " gives "12",
  // and a blank entry leaves the dialog open.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (pin.trim()) onAnswer(pin.trim());
  };
  return (
    <form onSubmit={submit}>
      <Stack>
        <PasswordInput
          data-autofocus
          autoComplete="off"
          description={
            isDemo && t('dsp.demoPin', 'Dans la démonstration, c’est {{pin}}.', { pin: demoAccess.cardPin })
          }
          label={t('pinCodeModal.description', 'Saisissez le code PIN de votre carte LuxTrust.')}
          error={
            isWrong &&
            t(
              'adultPatientSummary.pinIncorrect',
              'Ce code PIN est faux. Après quelques essais, la carte se bloque.',
            )
          }
          value={pin}
          onChange={(event) => setPin(event.currentTarget.value)}
        />
        <Group justify="end" gap="sm">
          <Button variant="default" onClick={() => onAnswer(null)}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Button type="submit" disabled={!pin.trim()}>
            {t('pinCodeModal.confirm', 'Continuer')}
          </Button>
        </Group>
      </Stack>
    </form>
  );
}

interface FoundCard {
  holder: string;
  card: string;
}

const askCard = (cards: readonly FoundCard[]) =>
  ask<string>(i18next.t('dsp.cardTitle', 'Est-ce votre carte ?'), (answer) => (
    <CardQuestion cards={cards} onAnswer={answer} />
  ));

/**
 * Has no cancel button: closing the modal is how to decline, and gives null through `ask`. The
 * holder is only shown; the answer is the `card` value.
 */
function CardQuestion({ cards, onAnswer }: { cards: readonly FoundCard[]; onAnswer(card: string): void }) {
  const { t } = useTranslation();
  return (
    <Stack>
      <Text>
        {t(
          'dsp.cardQuestion',
          'Vuzo ne sait pas quelle carte est celle du médecin. Choisissez la sienne : Vuzo la reconnaîtra désormais.',
        )}
      </Text>
      {cards.map(({ holder, card }) => (
        <Button key={card} variant="default" onClick={() => onAnswer(card)}>
          {t('dsp.useCard', 'Utiliser la carte au nom de {{holder}}', { holder })}
        </Button>
      ))}
    </Stack>
  );
}

/**
 * The modal is drawn outside the component that started the run, so the doctor is provided again
 * for the form inside. Closing without saving gives null, which becomes false and stops the run.
 */
async function askHealthId(doctor: string | undefined): Promise<boolean> {
  const isSaved = await ask<true>(i18next.t('dsp.healthIdTitle', 'Identifiant eSanté'), (answer) => (
    <WindowDoctor value={doctor}>
      <EHealthIdForm
        reason={i18next.t(
          'dsp.healthIdReason',
          'Le dossier partagé demande l’identifiant eSanté du médecin.',
        )}
        submit={i18next.t('ui.save', 'Enregistrer')}
        onSaved={() => answer(true)}
      />
    </WindowDoctor>
  ));
  return isSaved === true;
}
