/*
 * Lays a simulation out as a table: the anomalies of the total first, then a row for each line
 * with its own anomalies below it. The amounts come from the simulation, while the date, code and
 * text of an act come from the acts that were sent, matched by uuid. Anomalies that can be
 * contested carry a small form that sends the contestation by itself. Its success is reported
 * upwards through onContested; the simulation shown stays as it was until the parent passes
 * another one.
 */
import { Alert, Paper, Select, Stack, Table, Text, TextInput } from '@mantine/core';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import {
  anomaliesOf,
  type CnsAnomaly,
  isBlocking,
  type PidSimulation,
} from '#shared/billing/direct-payment.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { printedShortDay } from '#shared/dates.ts';
import { cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import classes from './direct-payment.module.css';
import { useGate } from './gate.ts';
import { AnomalyText } from './notices.tsx';

interface Props {
  simulation: PidSimulation;
  /**
   * The acts as they were sent to the simulation; their uuid comes back as identifiantPrestation.
   */
  acts: readonly CnsCodeLine[];
  variant: PidVariant;
  /**
   * Runs after a contestation has succeeded. The simulation step then moves the focus to its
   * button for simulating again.
   */
  onContested(): void;
}

/** What the CNS and the patient pay of each act, with the CNS's objections under it. */
export function SimulationLines({ simulation, acts, variant, onContested }: Props) {
  const { t } = useTranslation();
  const { total, lines } = simulation;
  // With an INTERNAL_ERROR in the total, none of the total's anomalies can be contested, whatever
  // their types. Those of the lines aren't affected.
  const isBroken = total.anomalies.some(({ type }) => type === 'INTERNAL_ERROR');
  // With a memoire that is refused as a whole, the CNS may name its reasons as anomalies of other types.
  const isTotalRefused = !isBroken && total.anomalies.some(isBlocking);
  // The total and the lines follow different rules. One blocking anomaly in the total makes all of
  // the total's anomalies contestable, while on a line only the type "Refus" counts. A total with
  // one blocking and one other anomaly thus gives two forms, and a line with an anomaly of another
  // type gives none. Both this check and the ones below compare objects by identity, so they need
  // the simulation's own anomaly objects, not copies.
  const contestable = anomaliesOf(simulation).filter((anomaly) =>
    total.anomalies.includes(anomaly) ? isTotalRefused : anomaly.type === 'Refus',
  );
  // Serves the total and the lines alike. The span of 7 must match the header: one column for the
  // date, two for the act and four for the figures.
  const anomalyRows = (anomalies: CnsAnomaly[]) =>
    anomalies.map((anomaly, index) => (
      <Table.Tr key={index}>
        <Table.Td colSpan={7} className={classes.label}>
          <Stack gap="sm" mb="xs">
            <Alert color={isBlocking(anomaly) ? 'red' : 'yellow'}>
              <AnomalyText anomaly={anomaly} />
            </Alert>
            {contestable.includes(anomaly) && (
              <AnomalyDisputeForm
                {...{
                  variant,
                  idReponseSimulation: total.identifiantReponseSimulation,
                  identifiantAnomalie: anomaly.id,
                }}
                onContested={onContested}
                autoFocus={anomaly === contestable[0]}
              />
            )}
          </Stack>
        </Table.Td>
      </Table.Tr>
    ));
  // The simulation gives its amounts as text, so they are parsed before they are formatted.
  const amount = (text: string) => <Table.Td ta="end">{shownAmount(cents(text))} €</Table.Td>;
  return (
    <Paper className={classes.lines}>
      <Table aria-label={t('invoiceLines.label', 'Actes')} horizontalSpacing="md">
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('invoiceLines.date', 'Date')}</Table.Th>
            <Table.Th colSpan={2}>{t('ligneCard.act', 'Acte')}</Table.Th>
            <Table.Th ta="end">{t('ligneCard.reimbursedActs', 'Remboursés')}</Table.Th>
            <Table.Th ta="end">{t('ligneCard.oppAmount', 'Montant')}</Table.Th>
            <Table.Th ta="end">{t('ligneCard.statShare', 'Part CNS')}</Table.Th>
            <Table.Th ta="end">{t('ligneCard.personalShare', 'Part du patient')}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {anomalyRows(total.anomalies)}
          {lines.map((line) => {
            // May find nothing, hence the optional access below: the row then still shows the
            // figures of the CNS.
            const act = acts.find(({ uuid }) => uuid === line.identifiantPrestation);
            return (
              <Fragment key={line.identifiantPrestation}>
                <Table.Tr data-demo="simulated-act">
                  <Table.Td>{printedShortDay(act?.dateOfService)}</Table.Td>
                  <Table.Th scope="row">{act?.code}</Table.Th>
                  <Table.Td className={classes.label}>{act?.desc}</Table.Td>
                  <Table.Td ta="end">{line.nombreActeRembourse}</Table.Td>
                  {amount(line.montantOpposable)}
                  {amount(line.partStatutaire)}
                  {amount(line.participationPersonelle)}
                </Table.Tr>
                {anomalyRows(line.anomalies)}
              </Fragment>
            );
          })}
        </Table.Tbody>
      </Table>
    </Paper>
  );
}

/**
 * Contests one anomaly. The remaining props are spread into the request as they are, so variant,
 * idReponseSimulation and identifiantAnomalie must keep the names that the request uses. Each form
 * has its own text, code and gate, so several anomalies can be contested independently.
 */
function AnomalyDisputeForm({
  autoFocus,
  onContested,
  ...anomaly
}: {
  variant: PidVariant;
  idReponseSimulation: string;
  identifiantAnomalie: string;
  onContested(): void;
  /**
   * True for the first contestable anomaly only, so that several forms don't compete for the
   * focus.
   */
  autoFocus: boolean;
}) {
  const { t } = useTranslation();
  const [textContestation, setText] = useState('');
  const [codeContestation, setCode] = useState('1');
  const gate = useGate(anomaly.variant);
  // A failure shows up as the error of the text field, and the form stays filled in for another
  // try.
  const contest = useAction('contest-direct-payment', { onSuccess: onContested, onError: () => {} });
  // The message takes the form's place for as long as the component is mounted, so the same
  // anomaly can't be sent twice from here.
  if (contest.isSuccess) {
    return (
      <Text fw={600} role="status">
        {t('ligneCard.disputeAccepted', 'La CNS a reçu la contestation.')}
      </Text>
    );
  }
  return (
    <Form
      submit={t('ligneCard.sendDispute', 'Contester')}
      isBusy={contest.isPending}
      onSubmit={() =>
        void gate.pass(() => contest.mutate({ ...anomaly, codeContestation, textContestation }))
      }
    >
      <FormRow>
        <TextInput
          label={t('ligneCard.disputeReason', 'Motif de la contestation')}
          required
          autoFocus={autoFocus}
          value={textContestation}
          error={contest.error && errorText(contest.error)}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        <Select
          label={t('ligneCard.disputeCode', 'Code de contestation')}
          allowDeselect={false}
          data={[
            { value: '1', label: t('ligneCard.disputeCodeOption1', 'Code 1') },
            { value: '2', label: t('ligneCard.disputeCodeOption2', 'Code 2') },
          ]}
          value={codeContestation}
          onChange={(code) => setCode(code ?? '1')}
        />
      </FormRow>
      {gate.dialogs}
    </Form>
  );
}
