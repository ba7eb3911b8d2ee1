/*
 * Has a prescription checked by VIDAL and shows the report, along with the medicines that the
 * check left out. The blocks are reduced to references, which form the request together with the
 * options. The list of unchecked names is kept apart from the outcome, so it appears beside a
 * report as well as beside a failure. The chronic treatments come from the doctor's own record and
 * the colleagues', with flags that tell whether that collection is whole.
 */
import { Alert, Button, Checkbox, Group, NativeSelect, NumberInput, Stack } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type BreastFeeding, drugCheckRef, keyOfRef } from '#shared/prescriptions/check.ts';
import { blockOf, namedBlocks } from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import { useAnswer } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { useNotesElsewhere } from '../../record/fixed-data/notes-elsewhere.tsx';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { useColleaguesFixedData } from '../../record/store/colleagues.ts';
import { useRecordData } from '../../record/store/record.ts';
import { usePermission } from '../../shell/context.ts';
import { Slots } from '../../shell/extensions.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Empty, Loading } from '../../ui/pages/states.tsx';
import { certificateDialogs } from '../extension-points.ts';
import { ServicePage } from './monograph-dialog.tsx';

interface Props {
  patientId: number;
  blocks: readonly MedicationBlock[];
  onClose(): void;
}

/** Has the medicines checked for interactions and contra-indications. Each change of an option checks again. */
export function VidalCheckModal({ patientId, blocks, onClose }: Props) {
  const { t } = useTranslation();
  // Only a sex known to be male hides pregnancy and breast-feeding; while the context is loading,
  // or if it fails, the fields are there.
  const isMale = useAnswer('get-document-context', { patientId }).data?.patient.sex === 'male';
  const chronic = useChronicLines(patientId);
  const [withChronic, setWithChronic] = useState(false);
  const [weeks, setWeeks] = useState<number | string>('');
  // Waits for half a second without a change. Typing 12 would otherwise first ask for a check at
  // week 1.
  const [settledWeeks] = useDebouncedValue(weeks, 500);
  const [breastFeeding, setBreastFeeding] = useState<BreastFeeding>('NONE');
  const canUpload = usePermission('settings.access');
  const [isUploading, setUploading] = useState(false);

  // Both lists hold named blocks only, which the assertion on line1 further down relies on.
  // Chronic lines count only while the box is ticked.
  const [lines, chronicLines] = [namedBlocks(blocks), withChronic ? chronic.lines : []];
  // A medicine without a reference falls out here, as flatMap drops the empty array: three blocks,
  // one of them without a reference, give two references. The missing one turns up in `names`
  // instead.
  const refsOf = (some: readonly MedicationBlock[]) => some.flatMap((block) => drugCheckRef(block) ?? []);
  // An empty weeks field is sent as null, because Number('') is 0 and 0 || null is null; '12' is
  // sent as 12.
  const request = {
    patientId,
    drugs: refsOf(lines),
    chronicDrugs: refsOf(chronicLines),
    weeksOfAmenorrhea: Number(settledWeeks) || null,
    breastFeeding,
  };
  const hasRefs = request.drugs.length + request.chronicDrugs.length > 0;
  // Without a reference there is nothing to ask, so the query stays off. A gcTime of 0 discards an
  // answer once it is no longer in use, so reopening the dialog checks afresh instead of showing a
  // cached report.
  const check = useAnswer('check-prescription-with-vidal', request, { enabled: hasRefs, gcTime: 0 });
  // Empty until an answer is there, since a Set made from undefined has no members.
  const unchecked = new Set(check.data?.notChecked?.map(keyOfRef));
  // Gathers the medicines without a reference and those the service returned as not checked. They
  // are compared by key, as the references in the answer are different objects from those made
  // here. If A has no reference, B is reported as not checked and C isn't, the result is A and B.
  // The alert removes duplicates, such as a medicine that is both prescribed and chronic.
  const names = [...lines, ...chronicLines].flatMap((block) => {
    const ref = drugCheckRef(block);
    return !ref || unchecked.has(keyOfRef(ref)) ? block.line1!.trim() : [];
  });
  // These treatments can't be listed by name, so one phrase stands for them. It is added whether
  // or not the box is ticked.
  if (chronic.isRestricted)
    names.push(
      t(
        'vidalCheck.closedRecords',
        'traitements chroniques chez les confrères dont vous ne pouvez pas ouvrir les dossiers',
      ),
    );

  // The first case that fits wins, so their order carries meaning: nothing to check comes before
  // waiting, and the failure at the end takes whatever is left.
  function outcome() {
    if (lines.length + chronicLines.length === 0)
      return (
        <Empty>{t('vidalCheck.noMedicine', 'L’ordonnance ne contient pas encore de médicament.')}</Empty>
      );
    // Has to come before the test for `code` below, which takes any other code to mean missing
    // certificates. A query that is switched off would also fall through to the failure alert,
    // though nothing had failed.
    if (!hasRefs || check.data?.code === 'VIDAL_NOTHING_TO_CHECK')
      return (
        <Empty>
          {t(
            'vidalCheck.nothingToCheck',
            'Rien n’a été vérifié : VIDAL ne connaît aucun de ces médicaments.',
          )}
        </Empty>
      );
    // Weeks that haven't settled count as loading too, or the report for the old number would
    // stand beside the new one. isFetching also covers a retry, when earlier data may still be
    // there.
    if (check.isFetching || weeks !== settledWeeks) return <Loading height="62vh" />;
    if (check.data?.code) {
      return (
        <Empty
          action={
            canUpload && (
              <Button onClick={() => setUploading(true)}>
                {t('vidalCheck.uploadCertificates', 'Ajouter les certificats')}
              </Button>
            )
          }
        >
          {t(
            'vidalCheck.certificatesRequired',
            'Rien n’a été vérifié : VIDAL demande vos certificats eConnector.',
          )}
        </Empty>
      );
    }
    // A report of nothing but spaces isn't shown as a result, since a blank page could pass for a
    // prescription without problems. The error is tested as well because data from an earlier
    // success can remain after a failed refetch.
    if (!check.error && check.data?.html?.trim())
      return <ServicePage title={t('vidalCheck.reportTitle', 'Rapport VIDAL')} html={check.data.html} />;
    const message = check.error
      ? errorText(check.error)
      : t('vidalCheck.noAnswer', 'Le service n’a envoyé aucun rapport.');
    return (
      <Alert color="red" role="alert">
        {t('vidalCheck.failed', 'L’ordonnance n’a pas été vérifiée. {{message}}', { message })}
        <Button display="block" mt="sm" variant="default" onClick={() => check.refetch()}>
          {t('vidalCheck.retry', 'Vérifier à nouveau')}
        </Button>
      </Alert>
    );
  }

  return (
    <Dialog
      size="sheet"
      title={t('vidalCheck.title', 'Vérification VIDAL')}
      isChanged={false}
      onClose={onClose}
    >
      <Stack gap="md">
        <Group align="end" gap="lg">
          {chronic.lines.length > 0 && (
            <Checkbox
              mb={6}
              label={t('vidalCheck.includeChronic', 'Inclure les traitements chroniques')}
              checked={withChronic}
              onChange={({ currentTarget }) => setWithChronic(currentTarget.checked)}
            />
          )}
          {!isMale && (
            <>
              <NumberInput
                label={t('vidalCheck.pregnancy', 'Grossesse (semaines d’aménorrhée)')}
                min={1}
                max={45}
                clampBehavior="strict"
                allowDecimal={false}
                hideControls
                value={weeks}
                onChange={setWeeks}
              />
              <NativeSelect
                label={t('vidalCheck.breastFeeding', 'Allaitement')}
                value={breastFeeding}
                onChange={({ currentTarget }) => setBreastFeeding(currentTarget.value as BreastFeeding)}
                data={[
                  { value: 'NONE', label: t('vidalCheck.breastFeedingNone', 'Non') },
                  {
                    value: 'LESS_THAN_ONE_MONTH',
                    label: t('vidalCheck.breastFeedingLessThanMonth', 'Depuis moins d’un mois'),
                  },
                  {
                    value: 'MORE_THAN_ONE_MONTH',
                    label: t('vidalCheck.breastFeedingMoreThanMonth', 'Depuis plus d’un mois'),
                  },
                ]}
              />
            </>
          )}
        </Group>
        {chronic.isIncomplete && (
          <ReadFailure
            part={t('vidalCheck.chronicLists', 'tous les traitements chroniques')}
            retry={chronic.retry}
          />
        )}
        {names.length > 0 && (
          <Alert color="yellow">
            {t('vidalCheck.notChecked', 'Non vérifiés : {{names}}', {
              names: [...new Set(names)].join(', '),
            })}
          </Alert>
        )}
        {outcome()}
      </Stack>
      {isUploading && (
        <Slots
          point={certificateDialogs}
          props={{
            // New certificates don't alter the request, so nothing would start the check again by
            // itself.
            onClose() {
              setUploading(false);
              void check.refetch();
            },
          }}
        />
      )}
    </Dialog>
  );
}

/** The medicines of the doctor's own chronic lists, then those of the colleagues'. */
function useChronicLines(patientId: number) {
  // Until these sources have answered, there are simply fewer lines and no flag is set. A failed
  // read makes the result incomplete, for which a retry is offered; records that can't be opened
  // make it restricted, which no retry changes. The notes held elsewhere add no lines and count
  // only towards the restriction.
  const own = useRecordData(patientId);
  const others = useColleaguesFixedData(patientId);
  const elsewhere = useNotesElsewhere(patientId, CHRONIC_TREATMENT_TYPE);
  // Reads the doctor's own data and a colleague's alike, and gives an empty list for data that
  // isn't there yet. The flag passes on to blockOf whose line it is.
  const linesOf = (
    holder: typeof own.data | NonNullable<typeof others.data>['colleagues'][number],
    isColleagues: boolean,
  ) =>
    holder?.chronicTreatmentLists.flatMap(({ lines }) => lines.map((line) => blockOf(line, isColleagues))) ??
    [];
  // Filtered by name already here, so the checkbox for chronic treatments appears only if there is
  // a named line to include.
  return {
    lines: namedBlocks([
      ...linesOf(own.data, false),
      ...(others.data?.colleagues.flatMap((each) => linesOf(each, true)) ?? []),
    ]),
    isIncomplete: !!(
      own.error ||
      own.data?.failed.includes('chronicTreatmentLists') ||
      others.error ||
      others.data?.failed.length
    ),
    /** Colleagues may hold more, whose records the person can't open. */
    isRestricted: !!others.data?.isRestricted || elsewhere.length > 0,
    // Reads both sources again, including one that had succeeded.
    retry: () => Promise.all([own.refetch(), others.refetch()]),
  };
}
