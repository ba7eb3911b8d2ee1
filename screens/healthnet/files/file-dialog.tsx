/*
 * Shows one billing file with its memos, in one of two forms: a rejected file gets the reason and
 * a way to its memos, another one gets the amounts and a table of memos. Both forms work on the
 * single answer of get-healthnet-file and add up cents with the same small helpers. Whether a memo
 * counts as answered is decided for each memo, not for the file, since a reply can leave some out.
 * Such a memo can be released from its row, to go with a later file.
 */
import { Alert, Anchor, Badge, Button, Group, Stack, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { cnsLines, isAnswered as isMemoAnswered, memoState, sumOf } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { type Cents, cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { MemoBadge } from '../memo/memo-badge.tsx';
import { openHealthNetModal, openModals } from '../modals.ts';
import { monthName } from '../names.ts';
import { AnomalyList } from '../prescription/anomaly-list.tsx';
import { Fact } from '../prescription/sent-prescription.tsx';
import { FileCorrections } from './file-corrections.tsx';
import { FileSettling } from './file-settling.tsx';
import { useFileState } from './file-state.ts';

/**
 * Taken from the operation's answer, so the components below change type with it.
 */
type Detail = AnswerOf<'get-healthnet-file'>;

/** A month's billing file: what was asked for, and what the CNS has paid. */
export function FileDialog({ fileId, onClose }: { fileId: number; onClose(): void }) {
  const detail = useAnswer('get-healthnet-file', { fileId });
  // The title needs the file and its memos, so it is missing until the answer has arrived.
  return (
    <Dialog size="wide" title={detail.data && <Title {...detail.data} />} onClose={onClose}>
      <Answered by={detail}>
        {(found) => (found.file.state === 'rejected' ? <Rejected {...found} /> : <Exchanged {...found} />)}
      </Answered>
    </Dialog>
  );
}

function Title({ file, memos }: Detail) {
  const { t } = useTranslation();
  // The state depends on the memos as well as on the file, which is why both are passed.
  const { color, label } = useFileState(file, memos);
  return (
    <Group gap="sm">
      {t('healthNet.files.decompte', 'Décompte de {{month}}', {
        month: file.period && monthName(file.period),
      })}
      <Badge variant="light" color={color}>
        {label}
      </Badge>
    </Group>
  );
}

/**
 * Both sums use the lines that cnsLines selects, so what was asked and what was paid are compared
 * on the same lines.
 */
const asked = (memo: HealthNetMemo): Cents => sumOf(cnsLines(memo), 'net');
const paid = (memo: HealthNetMemo): Cents => sumOf(cnsLines(memo), 'paid');
/**
 * Adds up whichever figure it is given, in cents; an empty list gives 0.
 */
const total = (memos: readonly HealthNetMemo[], of: (memo: HealthNetMemo) => Cents): Cents =>
  memos.reduce((sum, memo) => sum + of(memo), 0);

function Rejected({ file, memos }: Detail) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // Undefined until the config has loaded; the contact is then simply left out and the rest is
  // shown without waiting.
  const contact = useAnswer('get-healthnet-config', {}).data?.addresses.billingContact;
  // The agenda of the whole practice has no such page.
  const hasPage = useInstallation().doctor;
  return (
    <Stack gap="lg">
      {file.rejectReason && <Alert color="red">{file.rejectReason}</Alert>}
      {contact && <Text c="dimmed">{contact}</Text>}
      <Group gap="xl">
        <Fact label={t('healthNet.files.sentOn', 'Envoyé le')}>{printedDay(file.sentAt)}</Fact>
        <Fact label={t('healthNet.tabs.memoires', 'Mémoires')}>{memos.length}</Fact>
        <Fact label={t('healthNet.files.netAsked', 'Demandé')}>{shownAmount(total(memos, asked))} €</Fact>
      </Group>
      <FileCorrections file={file} />
      {hasPage && (
        <Button
          style={{ alignSelf: 'end' }}
          onClick={() => {
            // Closes first, with a predicate that excepts no dialog, so that the list doesn't open
            // underneath this one.
            openModals.close(() => true);
            // React Router's navigate may return a promise; void marks that nothing waits for it.
            void navigate('/healthnet?tab=memoires&segment=send');
          }}
        >
          {t('healthNet.files.toSend', 'Voir les mémoires à renvoyer')}
        </Button>
      )}
    </Stack>
  );
}

function Exchanged({ file, memos, patients }: Detail) {
  const { t } = useTranslation();
  // Concerns the file as a whole and switches the facts at the top. The table asks for each memo
  // separately.
  const isAnswered = !!file.replyAt;
  // Both totals cover all memos of the file, answered or not.
  const [allAsked, allPaid] = [total(memos, asked), total(memos, paid)];
  // Memos the reply passed over are kept out, because their missing payment isn't a refusal. In
  // the table they show a dash instead of an amount.
  const answered = memos.filter((memo) => isMemoAnswered(memo, file));
  // With 100 € asked and 80 € paid on answered memos, 20 € is contested. An unanswered memo of 50
  // € raises the amount asked to 150 € but leaves the 20 € as it is, so this can't be worked out
  // from the two totals above.
  const contested = total(answered, asked) - total(answered, paid);
  return (
    <Stack gap="lg">
      <Group gap="xl">
        <Fact label={t('healthNet.files.sentOn', 'Envoyé le')}>{printedDay(file.sentAt)}</Fact>
        {!isAnswered && (
          <>
            <Fact label={t('healthNet.files.receivedOn', 'Reçu par la CNS le')}>
              {printedDay(file.ackAt)}
            </Fact>
            <Fact label={t('healthNet.tabs.memoires', 'Mémoires')}>{memos.length}</Fact>
          </>
        )}
        <Fact label={t('healthNet.files.netAsked', 'Demandé')}>{shownAmount(allAsked)} €</Fact>
        {isAnswered && (
          <>
            <Fact label={t('healthNet.files.netPaid', 'Payé par la CNS')}>{shownAmount(allPaid)} €</Fact>
            <Fact label={t('healthNet.files.contested', 'Contesté')}>
              <Text span c={contested > 0 ? 'var(--mantine-color-error)' : undefined}>
                {shownAmount(contested)} €
              </Text>
            </Fact>
            <Fact label={t('healthNet.files.transfer', 'Viré')}>
              {shownAmount(transferOf(file, allPaid))} €
            </Fact>
            <Fact label={t('healthNet.files.replyOf', 'Réponse du')}>{printedDay(file.replyAt)}</Fact>
          </>
        )}
      </Group>
      <FileSettling file={file} />
      <Table withTableBorder>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('healthNet.memo.title', 'Mémoire')}</Table.Th>
            <Table.Th>{t('healthNet.list.patient', 'Patient')}</Table.Th>
            <Table.Th ta="end">{t('healthNet.files.netAsked', 'Demandé')}</Table.Th>
            <Table.Th ta="end">{t('healthNet.files.netPaid', 'Payé par la CNS')}</Table.Th>
            <Table.Th />
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {memos.map((memo) => (
            <Table.Tr key={memo.id}>
              <Table.Td>
                <Anchor
                  component="button"
                  type="button"
                  onClick={() => openHealthNetModal('memo', { patientId: memo.patientId, memoId: memo.id })}
                >
                  {memo.number}
                </Anchor>
              </Table.Td>
              <Table.Td>
                {patients[memo.patientId] && fullName(patients[memo.patientId]!)}
                <AnomalyList anomalies={memo.lines.flatMap(({ anomalies }) => anomalies)} />
              </Table.Td>
              <Table.Td ta="end">{shownAmount(asked(memo))}</Table.Td>
              <Table.Td
                ta="end"
                c={
                  answered.includes(memo) && paid(memo) < asked(memo)
                    ? 'var(--mantine-color-error)'
                    : undefined
                }
              >
                {answered.includes(memo) ? shownAmount(paid(memo)) : '—'}
              </Table.Td>
              <Table.Td>
                <MemoBadge state={memoState(memo, file).state} />
                {memoState(memo, file).isPassedOver && <ReleaseButton memo={memo} />}
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
      <FileCorrections file={file} />
    </Stack>
  );
}

/** Otherwise a memo that the CNS has lost would wait for its answer for ever. */
function ReleaseButton({ memo: { id, number } }: { memo: HealthNetMemo }) {
  const { t } = useTranslation();
  const release = useAction('release-healthnet-memo');
  // The request is sent only after the user has confirmed, since a memo that the CNS did receive
  // would be billed twice.
  const ask = async () => {
    const title = t('healthNet.memo.releaseTitle', 'Renvoyer le mémoire n° {{number}} ?', { number });
    const message = t(
      'healthNet.memo.releaseNote',
      'La CNS n’y a pas encore répondu. Demandez-lui d’abord si elle l’a reçu, pour ne pas le facturer deux fois. Il partira avec le prochain décompte.',
    );
    const yes = t('healthNet.memo.releaseYes', 'La CNS ne l’a pas, renvoyer');
    if (await confirm({ title, message, yes, isHarmless: true })) release.mutate({ id });
  };
  // Disabled while the request is running, so the same memo isn't released twice by a double
  // click.
  return (
    <Button variant="subtle" size="xs" ml="xs" disabled={release.isPending} onClick={ask}>
      {t('healthNet.memo.release', 'Renvoyer')}
    </Button>
  );
}

/** What arrives on the practice's account: the CNS settles earlier files with this one. */
function transferOf({ extras }: Detail['file'], paidNow: Cents): Cents {
  // Without extras there is nothing to settle, and the transfer equals what was paid on the memos.
  if (!extras) return paidNow;
  // Uses absolute values, so the sign the CNS gives an amount has no effect; the last line alone
  // decides what is added or taken off.
  const sum = (kind: 'ajouts' | 'stornos' | 'acomptes' | 'recouvrements') =>
    extras[kind].reduce((all, { net }) => all + Math.abs(cents(net)), 0);
  // The amount stated in the reply wins over the sum of the memos. It is compared with undefined
  // so that a stated 0 is kept and not replaced.
  const own = extras.paid === undefined ? paidNow : cents(extras.paid);
  // With 100 € paid, 5 € of ajouts, 10 € of stornos, 20 € of acomptes and no recouvrements, 75 €
  // arrives. The result can be negative when the deductions are larger than the rest.
  return own + sum('ajouts') - sum('stornos') - sum('acomptes') - sum('recouvrements');
}
