/*
 * Lists earlier imports by time and file name, each with a button that goes back to the data from
 * before it. A click leads to a question, a yes to the go-back action, and its success to the
 * offer to restart. While the list is loading or when it is empty, nothing is rendered.
 */
import { Button, Table } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { useRestartOffer } from '../imports/restart-offer.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Failed } from '../ui/pages/states.tsx';
import { timeInWords } from './words.ts';

/** The last imports, and the way back to the data from before each. */
export function EarlierImports() {
  const { t } = useTranslation();
  const earlier = useAnswer('list-earlier-imports', {});
  const offerRestart = useRestartOffer();
  // The restart offer hangs on success, so a failed attempt to go back does not lead to it.
  const goBack = useAction('go-back-before-import', { onSuccess: offerRestart });
  // True just when the first load failed. If a later refetch fails, the rows already there stay on
  // screen.
  if (earlier.isLoadingError) return <Failed error={earlier.error} retry={earlier.refetch} />;
  if (!earlier.data?.length) return null;
  // Going back loses what was noted or imported since this import, so the question names its time
  // and nothing is sent before a yes.
  async function ask(each: AnswerOf<'list-earlier-imports'>[0]) {
    const question = {
      title: t('dataExchange.goBackTitle', 'Revenir aux données d’avant cet import ?'),
      message: t(
        'dataExchange.goBackHint',
        'Tout ce que vous avez noté ou importé depuis le {{date}} est perdu. Ce qui a été écrit chez des confrères reste.',
        { date: timeInWords(each.createdAt) },
      ),
      yes: t('dataExchange.goBack', 'Revenir en arrière'),
      no: t('dataExchange.keep', 'Garder l’import'),
    };
    if (await confirm(question)) goBack.mutate({ id: each.id });
  }
  return (
    <Section wide title={t('dataExchange.earlier', 'Derniers imports')}>
      <Table>
        <Table.Tbody>
          {earlier.data.map((each) => (
            <Table.Tr key={each.id}>
              <Table.Td>{timeInWords(each.createdAt)}</Table.Td>
              <Table.Td style={{ overflowWrap: 'anywhere' }}>{each.fileName}</Table.Td>
              <Table.Td ta="right">
                <Button
                  variant="default"
                  loading={goBack.isPending && goBack.variables.id === each.id}
                  onClick={() => ask(each)}
                >
                  {t('dataExchange.goBack', 'Revenir en arrière')}
                </Button>
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </Section>
  );
}
