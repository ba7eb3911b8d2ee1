/*
 * Edits, bills and prints one estimate. The page takes the id from the router state, fetches the
 * estimate and hands it to two columns, the fields and the sheets. There is no form to submit:
 * each change goes out as an action of its own. The sheets are a second answer, which is asked for
 * once more just before printing.
 */
import { Alert, Button, Checkbox, Grid, Group, NativeSelect, Select, Stack, Text } from '@mantine/core';
import { keepPreviousData } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Navigate, useLocation } from 'react-router';
import { isAccidentNumber, normalizeAccidentNumber } from '#shared/billing/accident.ts';
import { type EstimateDocument, estimateDocuments } from '#shared/billing/estimates.ts';
import { dayOfMoment } from '#shared/dates.ts';
import { estimateRemarks } from '#shared/documents/estimate-remarks.ts';
import { joined, patientNameOf } from '#shared/documents/people.ts';
import { type AnswerOf, useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { DateField } from '../../ui/forms/date-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { useInvoiceFlow } from '../entry/invoice-window.tsx';
import { invoicePages } from '../entry/payment/classic-invoice.ts';
import { billEstimate } from './bill-estimate.ts';
import { EstimateActsModal } from './estimate-acts-modal.tsx';

type Estimate = NonNullable<AnswerOf<'get-estimation'>>;

/** A dental estimate: its fields, which are saved as they change, beside the sheets that they give. */
export function InvoiceDevisPage() {
  const { t } = useTranslation();
  // The id travels in the router state and not in the path, so opening the bare path gives null
  // here.
  const id = (useLocation().state as { estimationId?: number } | null)?.estimationId;
  // Hooks have to run on every render, so this one can't wait behind the redirect below. `enabled`
  // stops the request while there is no id, which is why `id!` is acceptable.
  const found = useAnswer('get-estimation', { id: id! }, { enabled: !!id });
  // The dialog is mounted only while this is true. That matters because EstimateActsModal keeps
  // the data of its first render: each opening must start from the estimate as it is then.
  const [isEditing, setEditing] = useState(false);
  const { openInvoice, paymentModal } = useInvoiceFlow();
  // `replace` keeps this page out of the browser's history. Otherwise the back button would lead
  // here and be redirected again.
  if (!id) return <Navigate to={invoicePages.entry} replace />;
  const estimate = found.data;
  // Empty until the estimate is there, so the title begins as the number alone.
  const name = estimate ? patientNameOf(estimate) : '';
  return (
    <WorkspacePage
      title={joined(' · ', `${t('invoiceStatus.estimation', 'Devis')} ${id}`, name)}
      actions={
        estimate &&
        !estimate.invoice_deleted_at && (
          <>
            <Button variant="default" onClick={() => setEditing(true)}>
              {t('invoiceHistory.editActs', 'Modifier les actes')}
            </Button>
            <Button variant="default" onClick={() => billEstimate(estimate, openInvoice)}>
              {t('invoiceHistory.bill', 'Facturer')}
            </Button>
          </>
        )
      }
    >
      <Answered
        by={found}
        empty={<Empty>{t('invoiceDevisPage.estimationNotFound', 'Le devis est introuvable.')}</Empty>}
      >
        {(estimate) => (
          <Grid>
            <Grid.Col span={3}>
              <Fields estimate={estimate} />
            </Grid.Col>
            <Grid.Col span={9}>
              <Sheets estimate={estimate} />
            </Grid.Col>
          </Grid>
        )}
      </Answered>
      {estimate && isEditing && (
        <EstimateActsModal
          id={id}
          insurance={estimate.patient_insurance}
          data={estimate.invoice_data}
          onClose={() => setEditing(false)}
        />
      )}
      {paymentModal}
    </WorkspacePage>
  );
}

/**
 * Each field sends the id and the value that changed. The number and the date of the accident
 * share an action but are sent one at a time. A new estimate from the server reaches the fields
 * through `estimate`, since only the remarks have local state here.
 */
function Fields({ estimate }: { estimate: Estimate }) {
  const { t } = useTranslation();
  const id = estimate.estimation_id;
  const setKind = useAction('update-estimation-kind');
  const setDay = useAction('change-estimation-created-at');
  const setRemarks = useAction('update-estimation-remarks');
  const setAccident = useAction('update-estimation-accident');
  const stored = estimate.invoice_remarks ?? '';
  // The text being typed, or null before any typing. It lets the length be checked against the
  // page before the remark is saved. An emptied field is '' and not null, so `remarks ?? stored`
  // then checks the empty text and doesn't fall back on the stored one.
  const [remarks, setTypedRemarks] = useState<string | null>(null);
  // Compared with the new value in `onChange`: clearing the date or choosing the same day again
  // saves nothing.
  const day = dayOfMoment(estimate.invoice_created_at);
  // A stored kind other than 'ortho' is shown as 'dentaire'. The save of the remarks resolves to
  // true or false and doesn't reject, and it sends the former text as `base`. An empty accident
  // number passes the check, and the typed one is normalized before it is sent.
  return (
    <Stack gap="lg">
      {estimate.invoice_deleted_at && (
        <Alert color="yellow">{t('invoiceDevisPage.deleted', 'Ce devis est supprimé.')}</Alert>
      )}
      <Select
        label={t('invoiceDevisPage.kind', 'Type de devis')}
        allowDeselect={false}
        value={estimate.invoice_devis_kind === 'ortho' ? 'ortho' : 'dentaire'}
        onChange={(kind) => setKind.mutate({ id, kind })}
        data={[
          {
            value: 'dentaire',
            label: t('invoiceDevisPage.kindDentaire', 'Devis dentaire (hors orthodontie)'),
          },
          { value: 'ortho', label: t('invoiceDevisPage.kindOrtho', 'Devis pour traitement orthodontique') },
        ]}
      />
      <DateField
        means="lastOrSoon"
        label={t('consultationsInvoices.date', 'Date')}
        value={day}
        onChange={(newTime) => newTime && newTime !== day && setDay.mutate({ id, newTime })}
      />
      <AutosaveInput
        isLong
        maxLength={500}
        label={t('invoiceDevisPage.remarks', 'Remarques')}
        placeholder={t('invoiceDevisPage.remarksPlaceholder', 'Facultatif')}
        value={stored}
        onType={setTypedRemarks}
        error={
          !estimateRemarks(remarks ?? stored).fits &&
          t('invoiceDevisPage.remarksTooLong', 'Trop long pour la page : la fin ne sera pas imprimée.')
        }
        onSave={(remarks, was) =>
          setRemarks.mutateAsync({ id, remarks, base: { remarks: was } }).then(
            () => true,
            () => false,
          )
        }
      />
      <FormRow>
        <AutosaveInput
          label={t('invoiceDevisPage.accidentNumber', 'Numéro d’accident')}
          value={estimate.invoice_accident_number ?? ''}
          errorOf={(typed) =>
            !!typed &&
            !isAccidentNumber(typed) &&
            t(
              'invoiceDevisPage.accidentNumberInvalid',
              'Le numéro d’accident est U ou L suivi de 9 chiffres.',
            )
          }
          onSave={(typed) => setAccident.mutate({ id, accidentNumber: normalizeAccidentNumber(typed) })}
        />
        <DateField
          means="last"
          label={t('invoiceDevisPage.accidentDate', 'Date de l’accident')}
          value={estimate.invoice_accident_date || null}
          onChange={(accidentDate) => setAccident.mutate({ id, accidentDate })}
        />
      </FormRow>
      <Text size="xs" c="dimmed">
        {t(
          'invoiceDevisPage.accidentHint',
          'Accident du travail : numéro attribué par l’AAA (U ou L suivi de 9 chiffres) ou, à défaut, la date.',
        )}
      </Text>
    </Stack>
  );
}

function Sheets({ estimate }: { estimate: Estimate }) {
  const { t } = useTranslation();
  const id = estimate.estimation_id;
  // Local to this component and sent with each request for the sheets, unlike "Pas pour la CNS",
  // which is saved with the estimate.
  const [isOnCnsForm, setOnCnsForm] = useState(false);
  // Keyed like the documents, so that `copies[key]` gives the number for each print job. The
  // numbers aren't saved.
  const [copies, setCopies] = useState({ demande: 1, devis: 1 });
  // Another value of `isOnCnsForm` is another query. keepPreviousData leaves the former sheets in
  // `data` until the new ones arrive, so the ticked documents don't vanish in between.
  const printed = useAnswer(
    'get-printed-estimation',
    { id, isOnCnsForm },
    { placeholderData: keepPreviousData },
  );
  const setDocuments = useAction('update-estimation-documents');
  const setProvisional = useAction('update-estimation-prothese-provisoire');
  const setNotForCns = useAction('update-estimation-not-for-cns');
  // Called only if the outcome is 'printed'; after any other outcome the estimate stays unmarked.
  const markSent = useAction('mark-estimations-as-mail-sent', {
    done: t('invoiceDevisPage.printed', 'Devis imprimé.'),
  });
  const request = useRequest();
  // Filled by `latest` and read by `jobs`, so the jobs hold the very answer that was just fetched.
  // It is a ref because `jobs` has to see the value at once, without a render in between. `latest`
  // must have finished before `jobs` runs: until then this is null.
  const lastRead = useRef<AnswerOf<'get-printed-estimation'>>(null);
  // A remark is saved when the click on "Imprimer" takes its focus, so the preview doesn't hold it yet.
  const latest = async () => {
    lastRead.current = await request('get-printed-estimation', { id, isOnCnsForm });
    return lastRead.current;
  };
  // Read from the sheets' answer and not from the estimate, so the boxes match the sheets on view.
  // An empty list disables printing.
  const chosen = printed.data?.documents.map(({ key }) => key) ?? [];
  // A click keeps the documents for which "is chosen" and "was clicked" differ. With only
  // 'demande' chosen, a click on 'devis' keeps both: true !== false and false !== true. A click on
  // 'demande' drops it, since true !== true is false. Filtering `estimateDocuments` also gives the
  // result a fixed order, whatever the order of the clicks.
  const choice = (key: EstimateDocument, label: string, description: string) => (
    <Group align="start" wrap="nowrap" gap="xs">
      <Checkbox
        flex={1}
        {...{ label, description }}
        checked={chosen.includes(key)}
        onChange={() =>
          setDocuments.mutate({
            id,
            documents: estimateDocuments.filter((each) => chosen.includes(each) !== (each === key)),
          })
        }
      />
      <NativeSelect
        w="3.75rem"
        aria-label={`${t('printers.copies', 'Exemplaires')} : ${label}`}
        data={['1', '2', '3', '4', '5']}
        value={copies[key]}
        onChange={(event) => setCopies({ ...copies, [key]: Number(event.currentTarget.value) })}
      />
    </Group>
  );
  // The smaller boxes depend on the ticked documents. Unticking 'devis' hides the box for the CNS
  // form but leaves `isOnCnsForm` as it was, so the choice is back when 'devis' is ticked again.
  return (
    <Answered by={printed}>
      {(paper) => (
        <SheetsWithPanel>
          <SheetPreview html={paper.html} />
          <PrintPanel
            paper={latest}
            jobs={() => lastRead.current!.documents.map(({ key, html }) => ({ html, copies: copies[key] }))}
            isDisabled={!chosen.length}
            onPrinted={(outcome) => outcome === 'printed' && markSent.mutate({ ids: [id] })}
          >
            {choice(
              'demande',
              t('invoiceDevisPage.documentDemande', 'Demande d’autorisation au Contrôle médical'),
              t('invoiceDevisPage.documentDemandeHint', 'À envoyer à la CNS, sans montants.'),
            )}
            {chosen.includes('demande') && (
              <Checkbox
                ml="xl"
                label={t('invoiceDevisPage.protheseProvisoire', 'Prothèse provisoire')}
                checked={!!estimate.invoice_prothese_provisoire}
                onChange={(event) =>
                  setProvisional.mutate({ id, protheseProvisoire: event.currentTarget.checked })
                }
              />
            )}
            {choice(
              'devis',
              t('invoiceDevisPage.documentDevis', 'Devis pour le patient'),
              t(
                'invoiceDevisPage.documentDevisHint',
                'Tarif, dépassement et honoraires de chaque acte, signé par le patient.',
              ),
            )}
            {chosen.includes('devis') && (
              <Checkbox
                ml="xl"
                label={t('invoiceDevisPage.onCnsForm', 'Sur le formulaire de la CNS')}
                checked={isOnCnsForm}
                onChange={(event) => setOnCnsForm(event.currentTarget.checked)}
              />
            )}
            {chosen.includes('devis') && isOnCnsForm && (
              <Checkbox
                ml="xl"
                label={t('invoiceDevisPage.notForCns', 'Pas pour la CNS')}
                description={t(
                  'invoiceDevisPage.notForCnsHint',
                  'Ajoute la colonne « Libellé » des actes ; les autres colonnes sont réduites.',
                )}
                checked={!!estimate.invoice_not_for_cns}
                onChange={(event) => setNotForCns.mutate({ id, notForCns: event.currentTarget.checked })}
              />
            )}
          </PrintPanel>
        </SheetsWithPanel>
      )}
    </Answered>
  );
}
