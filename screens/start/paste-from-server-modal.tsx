/*
 * Connects this workstation to several doctors at once from text that was copied on the server.
 * Each render reads the text again into lines, marks which of them can be used, and keeps those as
 * `taken`. Saving sends one `connect-doctor` request for each taken line, all at the same time,
 * and sorts the outcomes by name. If one fails, the dialog stays open with the names and, where a
 * server was unreachable, a field for its address, which goes along with the next attempt.
 * Otherwise a message appears and the dialog closes.
 */
import { Alert, Button, Group, List, Stack, Textarea, TextInput } from '@mantine/core';
import { IconCheck, IconX } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type DoctorLine, readDoctorLine } from '#shared/doctor-lines.ts';
import { Refusal } from '../data/bridge.ts';
import { notifySuccess } from '../data/notifications.ts';
import { makeRequest } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { Dialog, DialogCloseButton } from '../ui/pages/dialog.tsx';

/**
 * The first two are answers of `connect-doctor`; the last two are made by `connect` below out of
 * its errors.
 */
type Outcome = 'saved' | 'unchanged' | 'tokenRefused' | 'unreachable';

/** Takes the doctors that were copied on the practice server, a line each. */
export function PasteFromServerModal({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  const { doctors } = useInstallation();
  const [text, setText] = useState('');
  const [host, setHost] = useState('');
  const [busy, setBusy] = useState(false);
  // For each kind of failure the names of its doctors, joined by commas, or an empty string if it
  // didn't occur. Null as long as no attempt has failed.
  const [failed, setFailed] = useState<Record<'tokenRefused' | 'unreachable', string> | null>(null);
  const lines = readLines(
    text,
    doctors.map(({ codePrestataire }) => codePrestataire),
  );
  // Leaves out the lines without a usable doctor and keeps the order of the rest, on which the
  // matching by index in `save` relies.
  const taken = lines.flatMap(({ doctor }) => doctor ?? []);

  const save = async () => {
    setBusy(true);
    // `connect` turns every error into an outcome, so one failing doctor doesn't reject the whole
    // and `busy` is reset. The outcomes stand at the same index as their lines: `outcomes[1]`
    // belongs to `taken[1]`.
    const outcomes = await Promise.all(taken.map((line) => connect(line, host.trim())));
    setBusy(false);
    const names = (wanted: Outcome) =>
      taken
        .filter((_, index) => outcomes[index] === wanted)
        .map(({ name, code }) => name || code)
        .join(', ');
    const failures = { tokenRefused: names('tokenRefused'), unreachable: names('unreachable') };
    setFailed(failures.tokenRefused || failures.unreachable ? failures : null);
    // The text stays as it is, so the next attempt sends all taken lines again, including those
    // that have just succeeded.
    if (failures.tokenRefused || failures.unreachable) return;
    // Counts only new connections: with saved, unchanged and saved the message says 2. With 0,
    // everything was known already and the other message is used.
    const count = outcomes.filter((outcome) => outcome === 'saved').length;
    notifySuccess(
      count
        ? t('multiDb.serverDoctorsSaved', 'Médecins connectés : {{count}}', { count })
        : t('multiDb.serverDoctorsAlreadySaved', 'Ces médecins étaient déjà connectés.'),
    );
    onClose();
  };

  return (
    <Dialog
      isBusy={busy}
      onClose={onClose}
      size="form"
      title={t('multiDb.pasteFromServer', 'Coller depuis le serveur')}
    >
      <Stack>
        <Textarea
          data-autofocus
          autosize
          spellCheck={false}
          minRows={4}
          maxRows={10}
          styles={{ input: { fontFamily: 'var(--mantine-font-family-monospace)' } }}
          label={t('multiDb.copiedText', 'Texte copié sur l’ordinateur qui garde les données')}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        <List listStyleType="none" center>
          {lines.map(({ line, doctor }) => (
            <List.Item
              key={line}
              icon={
                doctor ? (
                  <IconCheck display="block" size={16} color="var(--mantine-color-green-7)" />
                ) : (
                  <IconX display="block" size={16} color="var(--mantine-color-red-7)" />
                )
              }
            >
              {doctor ? `${doctor.name || doctor.code} (${doctor.code})` : line}
            </List.Item>
          ))}
        </List>
        {failed && (
          <Alert color="red">
            {failed.unreachable && (
              <div>
                {t('multiDb.serverDoctorsUnreachable', 'Le serveur ne répond pas pour {{names}}.', {
                  names: failed.unreachable,
                })}
              </div>
            )}
            {failed.tokenRefused && (
              <div>
                {t('multiDb.serverDoctorsTokenRefused', 'Le serveur refuse le mot de passe de {{names}}.', {
                  names: failed.tokenRefused,
                })}
              </div>
            )}
          </Alert>
        )}
        {failed?.unreachable && (
          <TextInput
            label={t('manualDoctorModal.fields.host', 'Adresse du serveur')}
            placeholder="192.168.1.20"
            value={host}
            onChange={(event) => setHost(event.currentTarget.value)}
            onKeyDown={(event) => event.key === 'Enter' && !busy && taken.length > 0 && save()}
          />
        )}
        <Group justify="end">
          <DialogCloseButton variant="default" disabled={busy}>
            {t('ui.cancel', 'Annuler')}
          </DialogCloseButton>
          <Button disabled={taken.length === 0} loading={busy} onClick={save}>
            {t('serverPassword.connect', 'Connecter')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}

/** A doctor counts once, and only when there is an address to ask at. */
function readLines(text: string, known: readonly string[]): { line: string; doctor: DoctorLine | null }[] {
  // Codes already taken further up. Of two lines with the same code the first counts, and the
  // second is shown with a cross.
  const seen = new Set<string>();
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => {
      const doctor = readDoctorLine(line);
      // A line without addresses still counts if its doctor is known on this workstation. For an
      // unknown doctor it would leave nowhere to ask.
      const reachable = doctor && (doctor.addresses.length > 0 || known.includes(doctor.code));
      // An unusable line isn't added to `seen`, so a later line for the same doctor that does have
      // an address can still be taken.
      if (!reachable || seen.has(doctor.code)) return { line, doctor: null };
      seen.add(doctor.code);
      return { line, doctor };
    });
}

/**
 * `host` is empty until somebody fills in the field that appears after an unreachable server, and
 * it then applies to all lines, not just to the failed ones.
 */
async function connect({ code, token, addresses }: DoctorLine, host: string): Promise<Outcome> {
  try {
    return await makeRequest('connect-doctor', { doctor: code, token, addresses, host });
  } catch (error) {
    // Only a refused token gets its own outcome. Every other error, also one that isn't a
    // `Refusal`, is reported as unreachable, which brings up the address field.
    return error instanceof Refusal && error.code === 'invalid_token' ? 'tokenRefused' : 'unreachable';
  }
}
