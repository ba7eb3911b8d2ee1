/*
 * Renders a help section whose steps unfold at the press of a button. The steps are a component of
 * their own, mounted only while the section is open, so their query isn't made for someone who
 * never unfolds it. One answer supplies the two page links and the table of facilities.
 */
import { Anchor, Button, Group, Stack, Table, Text } from '@mantine/core';
import { IconChevronDown, IconChevronRight } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';

/** Folded help for a practice that doesn't receive its results this way yet. */
export function RegiboxSetupSection() {
  const { t } = useTranslation();
  // The section is folded again after each new mount, as the state lives only here.
  const [isOpen, setIsOpen] = useState(false);
  const Chevron = isOpen ? IconChevronDown : IconChevronRight;
  // The chevron shows the state to the eye, and aria-expanded tells it to a screen reader.
  return (
    <Section title={t('regiboxPage.help', 'Aide')}>
      <Group>
        <Button
          variant="subtle"
          leftSection={<Chevron size={16} />}
          aria-expanded={isOpen}
          onClick={() => setIsOpen(!isOpen)}
        >
          {t('regiboxPage.setupTitle', 'Recevoir ses résultats par Regibox')}
        </Button>
      </Group>
      {isOpen && <Steps />}
    </Section>
  );
}

function Steps() {
  const { t } = useTranslation();
  const exchange = useAnswer('get-regibox-exchange', {});
  // The anchor of step 2 is rendered as a button because it runs this action and leads to no
  // address. It is disabled while the action is pending, so a second press can't open the form
  // twice at the same time.
  const openForm = useAction('open-regibox-exchange-form');
  // Both pages may be null. The expression then gives null, which React doesn't render, and the
  // step's sentence stands without a link.
  const link = (address: string | null) =>
    address && (
      <Anchor href={address} target="_blank" underline="always">
        {t('regiboxPage.openPage', 'Ouvrir la page')}
      </Anchor>
    );
  // The explicit spaces after the sentences keep them apart from their links, as JSX drops white
  // space that contains a line break. Facility names are the keys of the table rows, so they have
  // to be unique within the answer.
  return (
    <Answered by={exchange}>
      {({ registrationPage, managerPage, facilities, isSample }) => (
        <Stack gap="md">
          <Text>
            {t('regiboxPage.setupRegister', '1. Inscrivez chaque médecin auprès du service Regibox.')}{' '}
            {link(registrationPage)}
          </Text>
          <Text>
            {t('regiboxPage.setupExchangeForm', '2. Envoyez une demande signée à chaque établissement.')}{' '}
            <Anchor
              component="button"
              underline="always"
              disabled={openForm.isPending}
              onClick={() => openForm.mutate({})}
            >
              {t('regiboxPage.openForm', 'Ouvrir la demande')}
            </Anchor>
          </Text>
          <Table>
            {isSample && (
              <Table.Caption>
                {t('regiboxPage.sampleFacilities', 'Ces adresses sont des exemples.')}
              </Table.Caption>
            )}
            <Table.Thead>
              <Table.Tr>
                <Table.Th>{t('regiboxPage.exchangeFacility', 'Établissement')}</Table.Th>
                <Table.Th>{t('regiboxPage.exchangeEmail', 'E-mail')}</Table.Th>
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {facilities.map(({ name, email }) => (
                <Table.Tr key={name}>
                  <Table.Td>{name}</Table.Td>
                  <Table.Td>
                    <Anchor href={`mailto:${email}`} target="_blank">
                      {email}
                    </Anchor>
                  </Table.Td>
                </Table.Tr>
              ))}
            </Table.Tbody>
          </Table>
          <Text>
            {t(
              'regiboxPage.setupManager',
              '3. Installez Regibox sur ce poste, puis indiquez son dossier en haut de cette page.',
            )}{' '}
            {link(managerPage)}
          </Text>
          <Text>
            {t(
              'regiboxPage.setupHelpdesk',
              'Si rien n’arrive dans ce dossier, adressez-vous à l’assistance de Regibox.',
            )}
          </Text>
        </Stack>
      )}
    </Answered>
  );
}
