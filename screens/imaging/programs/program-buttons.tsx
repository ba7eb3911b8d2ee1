/*
 * Draws a button for each enabled imaging program and asks the back end to open the patient there.
 * Outcomes come back in two ways: as the result of the action, handled in `ProgramButton`, and as
 * later 'imaging-link-result' events, for which `LateFailures` listens once for the whole group.
 * Both turn a failure into a notification through `explainFailure`.
 */
import { ActionIcon, Group, Tooltip } from '@mantine/core';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import {
  dswinSearchText,
  type ImagingLinkFailure,
  type ImagingProgram,
  imagingProgramKeys,
  imagingPrograms,
} from '#shared/imaging/programs.ts';
import { onBackEndEvent } from '../../data/bridge.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { type Patient, usePatient } from '../../patients/current-patient.ts';
import { NamedIcon } from '../../ui/forms/named-icon.tsx';
import { explainFailure } from './failures.ts';

/** One icon for each dental program of this computer. It opens the patient there. */
export function ImagingProgramButtons({ patientId }: { patientId: number }) {
  const programs = useAnswer('get-imaging-programs', {}).data;
  const patient = usePatient(patientId).data;
  // Nothing is drawn until both answers are here, nor on a computer that isn't running Windows.
  if (!programs?.isWindows || !patient) return null;
  const shown = imagingProgramKeys.filter((key) => programs.programs[key].enabled);
  // Without an enabled program `LateFailures` isn't mounted either, so late results aren't
  // listened for.
  if (!shown.length) return null;
  return (
    <Group gap="xs" wrap="nowrap">
      {shown.map((key) => (
        <ProgramButton key={key} program={key} patient={patient} {...programs.programs[key]} />
      ))}
      <LateFailures />
    </Group>
  );
}

interface Props {
  program: ImagingProgram;
  patient: Patient;
  icon: string | null;
  iconColor: string | null;
}

function ProgramButton({ program, patient, icon, iconColor }: Props) {
  const { t } = useTranslation();
  const { label } = imagingPrograms[program];
  const { id, surname, name, sex, matricule, birth_date: birthDate } = patient;
  const open = useAction('open-in-imaging-program', {
    onSuccess(result) {
      // A refusal by the program arrives as an ordinary answer with `ok` false, not as a rejected
      // action, so it has to be handled under `onSuccess`.
      if (!result.ok) notifyError(new ExplainedError(explainFailure(program, result)));
      else if (program === 'dswin')
        notifySuccess(
          t('imagingLink.paste', 'Dans DS-Win, ouvrez la recherche et collez « {{text}} » avec Ctrl+V.', {
            text: dswinSearchText(surname ?? '', name ?? ''),
          }),
        );
    },
  });
  // A failed clipboard write is notified but doesn't stop the program from being opened. The text
  // is built by the same call as in the success notice above, so the two must change together.
  const click = async () => {
    // Before DS-Win comes to the front: a page in the background may not write to the clipboard.
    if (program === 'dswin')
      await navigator.clipboard.writeText(dswinSearchText(surname ?? '', name ?? '')).catch(notifyError);
    open.mutate({ program, patient: { id, surname, name, birthDate, sex, matricule } as never });
  };
  // The full text serves as tooltip and accessible name, since the button itself shows only an
  // icon or, without one, the first two characters of the label.
  const text = t('imagingLink.openIn', 'Ouvrir dans {{program}}', { program: label });
  return (
    <Tooltip label={text}>
      <ActionIcon aria-label={text} loading={open.isPending} onClick={click}>
        {icon ? <NamedIcon name={icon} color={iconColor ?? undefined} /> : label.slice(0, 2)}
      </ActionIcon>
    </Tooltip>
  );
}

/** Some programs refuse a patient only after they have started. */
function LateFailures() {
  // The function that `onBackEndEvent` returns becomes the effect's cleanup. The empty dependency
  // list keeps one subscription for as long as the group is shown.
  useEffect(
    () =>
      onBackEndEvent<ImagingLinkFailure & { program: ImagingProgram }>('imaging-link-result', (failure) =>
        notifyError(new ExplainedError(explainFailure(failure.program, failure))),
      ),
    [],
  );
  return null;
}
