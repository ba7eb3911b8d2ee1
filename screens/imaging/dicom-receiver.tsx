/*
 * Shows and changes the settings of the DICOM receiver, and lists the devices that have called it.
 * One answer from the backend feeds both sections; the list appears only while reception is on.
 * There is no common save button: each control sends just its own field through the same action.
 * Each device row sends its own decision on whether images from that device are accepted.
 */
import { Alert, Button, Group, Select, Switch, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';

/**
 * Derived from the operation's answer, so a change to that answer shows up here as a type error.
 */
type Receiver = AnswerOf<'get-dicom-receiver'>;

/** Receives studies over the network. What must be typed into the device stands here as well. */
export function DicomReceiverSettings() {
  const receiver = useAnswer('get-dicom-receiver', {});
  return (
    <Answered by={receiver}>
      {(view) => (
        <>
          <Reception receiver={view} />
          {view.enabled && <Devices devices={view.devices} />}
        </>
      )}
    </Answered>
  );
}

/**
 * Works from the saved state passed in and keeps no copy of it. With reception off only the switch
 * is shown. With it on, the status below the address has three cases: a problem gives an alert,
 * neither running nor a problem gives the starting text, and running without a problem gives no
 * message.
 */
function Reception({ receiver }: { receiver: Receiver }) {
  const { t } = useTranslation();
  // An empty list stands in until the doctors are loaded, so the select can render at once without
  // choices.
  const doctors = useAnswer('get-dicom-receiver-doctors', {}).data ?? [];
  const save = useAction('save-dicom-receiver');
  const { enabled, running, problem, ips, port, aeTitle, selectedDoctorCode, debounceSeconds } = receiver;
  // Builds a check for one range; the check returns null for a good text and the message
  // otherwise. Only digits pass the pattern, so an empty text, "-1" and "10.5" fail before any
  // comparison. For the port, with 1 to 65535, "104" passes, while "0" and "70000" are out of
  // range. Both limits are themselves allowed. Since the text has passed this check, Number(text)
  // in the save handlers gives a whole number.
  const numberError = (least: number, most: number) => (text: string) =>
    /^\d+$/.test(text) && Number(text) >= least && Number(text) <= most
      ? null
      : t('imaging.numberRange', 'Un nombre de {{least}} à {{most}}', { least, most });
  // The switch sends the opposite of the saved value and is disabled during a save, because a
  // second click before the fresh state arrives would send the same value again. Further down, two
  // addresses are joined with the translated "ou", and an empty address list gives an empty
  // string, which the dash replaces. A missing doctor is shown as an error on the select, though
  // reception itself can stay on.
  return (
    <Section title={t('imaging.receiver', 'Réception DICOM')}>
      <Switch
        label={t('imaging.receive', 'Recevoir les examens des échographes et des appareils de radiologie')}
        checked={enabled}
        disabled={save.isPending}
        onChange={() => save.mutate({ enabled: !enabled })}
      />
      {enabled && (
        <>
          <Text>
            {t(
              'imaging.typeIntoDevice',
              'À saisir dans l’appareil : adresse {{address}}, port {{port}}, titre {{title}}',
              {
                address: ips.map(({ address }) => address).join(` ${t('imaging.or', 'ou')} `) || '—',
                port,
                title: aeTitle,
              },
            )}
          </Text>
          {problem && (
            <Alert color="red">
              {problem === 'EADDRINUSE'
                ? t('imaging.portTaken', 'Un autre programme utilise déjà le port {{port}}.', { port })
                : t('imaging.receiverFailed', 'La réception ne démarre pas ({{problem}}).', { problem })}
            </Alert>
          )}
          {!running && !problem && <Text c="dimmed">{t('imaging.starting', 'La réception démarre…')}</Text>}
          <Select
            label={t('imaging.doctor', 'Médecin qui reçoit les examens')}
            data={doctors.map(({ codePrestataire, name }) => ({ value: codePrestataire, label: name }))}
            allowDeselect={false}
            value={selectedDoctorCode}
            error={
              !selectedDoctorCode && t('imaging.noDoctor', 'Les examens attendent qu’un médecin soit choisi.')
            }
            onChange={(code) => save.mutate({ selectedDoctorCode: code })}
          />
          <AutosaveInput
            label={t('imaging.port', 'Port')}
            value={String(port)}
            isNeeded
            errorOf={numberError(1, 65_535)}
            onSave={(text) => save.mutate({ port: Number(text) })}
          />
          <AutosaveInput
            label={t('imaging.aeTitle', 'Titre (AE Title)')}
            value={aeTitle}
            isNeeded
            maxLength={16}
            onSave={(text) => save.mutate({ aeTitle: text })}
          />
          <AutosaveInput
            label={t('imaging.quiet', 'Secondes sans nouvelle image avant de classer un examen')}
            value={String(debounceSeconds)}
            isNeeded
            errorOf={numberError(5, 600)}
            onSave={(text) => save.mutate({ debounceSeconds: Number(text) })}
          />
        </>
      )}
    </Section>
  );
}

/**
 * An empty list shows a hint on how to make a device appear. Rows are keyed by title and address
 * together, so one title calling from two addresses gives two rows; the pair has to be unique in
 * the list.
 */
function Devices({ devices }: Pick<Receiver, 'devices'>) {
  const { t } = useTranslation();
  return (
    <Section title={t('imaging.devices', 'Appareils')} wide>
      {devices.length === 0 ? (
        <Text c="dimmed">
          {t('imaging.noDevice', 'Lancez un test de connexion sur l’appareil : il apparaît alors ici.')}
        </Text>
      ) : (
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('imaging.deviceTitle', 'Titre')}</Table.Th>
              <Table.Th>{t('imaging.deviceAddress', 'Adresse')}</Table.Th>
              <Table.Th>{t('imaging.deviceCall', 'Dernier appel')}</Table.Th>
              <Table.Th>{t('imaging.deviceState', 'Images')}</Table.Th>
              <Table.Td />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {devices.map((device) => (
              <Device key={`${device.title} ${device.address}`} {...device} />
            ))}
          </Table.Tbody>
        </Table>
      )}
    </Section>
  );
}

/**
 * The permission has three values, and null means nobody has decided yet. In that case the state
 * reads as refused and both buttons are offered. Once decided, only the opposite choice remains:
 * true leaves the refuse button, false the accept button. That is why one condition tests for a
 * falsy value and the other for exactly false.
 */
function Device({ title, address, isAllowed, lastCallAt }: Receiver['devices'][number]) {
  const { t } = useTranslation();
  const decide = useAction('decide-dicom-device');
  // Title and address go along with the choice, as they are what identifies the device here.
  const choose = (choice: boolean) => decide.mutate({ title, address, isAllowed: choice });
  return (
    <Table.Tr>
      <Table.Td>{title}</Table.Td>
      <Table.Td>{address}</Table.Td>
      <Table.Td style={{ whiteSpace: 'nowrap' }}>
        {printedMoment(new Date(lastCallAt).toISOString())}
      </Table.Td>
      <Table.Td>
        {isAllowed
          ? t('imaging.accepted', 'Acceptées')
          : isAllowed === null
            ? t('imaging.undecided', 'Refusées jusqu’à votre accord')
            : t('imaging.refused', 'Refusées')}
      </Table.Td>
      <Table.Td>
        <Group gap="xs" justify="flex-end" wrap="nowrap">
          {!isAllowed && (
            <Button size="compact-sm" variant="default" onClick={() => choose(true)}>
              {t('imaging.allow', 'Accepter')}
            </Button>
          )}
          {isAllowed !== false && (
            <Button size="compact-sm" variant="default" onClick={() => choose(false)}>
              {t('imaging.refuse', 'Refuser')}
            </Button>
          )}
        </Group>
      </Table.Td>
    </Table.Tr>
  );
}
