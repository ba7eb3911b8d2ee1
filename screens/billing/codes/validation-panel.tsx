/*
 * Runs the rule check on a template's codes when the button is pressed and shows what it found.
 * The panel turns the typed age, its unit and the chosen establishment into circumstances, passes
 * them with the codes to checkTemplateCodes, and keeps the result together with the rows and
 * inputs it was made from. Later renders compare the current inputs with those kept ones to tell
 * whether the result still applies. The age and establishment fields show up only when a result
 * says it needs them, so a full check can take two presses. The smaller components below each draw
 * one part of that result.
 */
import {
  Accordion,
  Alert,
  Anchor,
  Badge,
  Button,
  Group,
  List,
  NumberInput,
  ScrollArea,
  Select,
  Stack,
  Text,
} from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  checkTemplateCodes,
  ESTABLISHMENT_LABELS,
  type LivreBleu,
  type LivreBleuSpecialty,
  type TemplateCheckResult,
  type TemplateRow,
} from '#rules/rules.ts';
import { fastTextOf } from '#shared/billing/fast-text.ts';
import { localDay } from '#shared/dates.ts';
import { colon, text } from '../../data/text.ts';

interface Props {
  livreBleu: LivreBleu;
  codes: readonly TemplateRow[];
  specialty: LivreBleuSpecialty;
  specialtyLabel?: string;
}

/**
 * Keyed by the sev of an issue. Summary draws its badges in the order written here, so moving an
 * entry moves its badge. The labels are key and French text pairs that are translated at render,
 * because the hook's t does not exist at module level.
 */
const severities = {
  error: { color: 'red', label: text('cnsTemplatesPage.validation.sev.error', 'Erreurs') },
  warning: { color: 'yellow', label: text('cnsTemplatesPage.validation.sev.warning', 'Avertissements') },
  info: { color: 'gray', label: text('cnsTemplatesPage.validation.sev.info', 'À savoir') },
};
/**
 * How many of each unit make one year. The typed number is divided by it, so 18 months becomes 18
 * / 12 = 1.5 years and 26 weeks becomes 26 / 52.18, about 0.5. The select lists the units in this
 * order.
 */
const ageUnits = {
  years: { perYear: 1, label: text('cnsTemplatesPage.validation.ageUnit.years', 'ans') },
  months: { perYear: 12, label: text('cnsTemplatesPage.validation.ageUnit.months', 'mois') },
  weeks: { perYear: 365.25 / 7, label: text('cnsTemplatesPage.validation.ageUnit.weeks', 'semaines') },
  days: { perYear: 365.25, label: text('cnsTemplatesPage.validation.ageUnit.days', 'jours') },
};

/** Checks a template's codes on request. It only informs, and changes nothing. */
export function LivreBleuValidationPanel({ livreBleu, codes, specialty, specialtyLabel }: Props) {
  const { t } = useTranslation();
  // The number field can hand over either a number or a text, and the empty text stands for no
  // age.
  const [typedAge, setAge] = useState<string | number>('');
  const [unit, setUnit] = useState<keyof typeof ageUnits>('years');
  const [establishment, setEstablishment] = useState<string | null>(null);
  // Undefined until the first check. The rows are kept beside the result because each issue points
  // to its code by index: looked up in the current codes, index 2 could name another code once a
  // row was added or removed.
  const [run, setRun] = useState<TemplateCheckResult & { rows: Props['codes']; inputs: string }>();
  // Age in years, whatever the unit. The empty field is tested first because Number('') is 0,
  // which would check the template as if for a newborn instead of with an unknown age.
  const age = typedAge === '' ? null : Number(typedAge) / ageUnits[unit].perYear;
  const circumstances = { specialty: specialty.key, age, establishment };
  // A text fingerprint of everything the user can change, since codes and circumstances may be new
  // objects on each render and could not be compared by identity. Changing the unit while the age
  // is empty leaves it equal, as the age stays null.
  const inputs = JSON.stringify([codes, circumstances]);
  // Undefined before the first run, so the stale notice cannot appear beside the idle text.
  // Setting the inputs back to what they were makes the old result current again without a new
  // check.
  const isStale = run && run.inputs !== inputs;
  // Replaces the whole previous result in one step, so issues, rows and inputs belong to the same
  // run. The day is read at the press, not at render.
  const check = () =>
    setRun({
      ...checkTemplateCodes(livreBleu, codes, { ...circumstances, today: localDay() }),
      rows: codes,
      inputs,
    });
  const { version, pdfUrl } = livreBleu.meta;
  return (
    <Stack gap="sm">
      <Group gap="sm">
        <Text fw={600}>{t('cnsTemplatesPage.validation.title', 'Contrôle Livre bleu')}</Text>
        <Text c="dimmed" flex={1}>
          {t('cnsTemplatesPage.validation.edition', 'édition {{version}}', { version })}
          {specialtyLabel && ` · ${specialtyLabel}`}
        </Text>
        {run && <Summary run={run} />}
        <Button variant={!run || isStale ? 'light' : 'default'} onClick={check}>
          {run
            ? t('cnsTemplatesPage.validation.revalidate', 'Revalider')
            : t('cnsTemplatesPage.validation.validate', 'Valider')}
        </Button>
      </Group>
      {!run && (
        <Text c="dimmed">
          {t('cnsTemplatesPage.validation.idle', 'Les codes de ce template ne sont pas encore contrôlés.')}
        </Text>
      )}
      {isStale && (
        <Alert color="gray">
          {t(
            'cnsTemplatesPage.validation.stale',
            'Les codes ont changé depuis ce contrôle. Relancez-le pour un résultat à jour.',
          )}
        </Alert>
      )}
      {run?.hasFailed && (
        <Alert color="red">
          {t('cnsTemplatesPage.validation.failed', 'Le contrôle n’a pas abouti : ce résultat est incomplet.')}
        </Alert>
      )}
      {run && <SpecialtyNote specialty={specialty} />}
      {!!run?.unknownCodes.length && !specialty.otherNomenclature && (
        <Alert color="red">
          {t(
            'cnsTemplatesPage.validation.unknownCodes',
            "Codes absents du Livre bleu {{version}} : {{codes}}. Ils ne seront pas pris en charge — vérifiez s'ils ont été remplacés.",
            { version, codes: run.unknownCodes.join(', ') },
          )}
        </Alert>
      )}
      {run?.needs.age && (
        <Group gap="sm" align="end">
          <NumberInput
            label={t('cnsTemplatesPage.validation.age', 'Âge du patient')}
            description={t('cnsTemplatesPage.validation.ageWhy', 'requis par un code de ce template')}
            placeholder={t('cnsTemplatesPage.validation.agePlaceholder', 'ex. 45')}
            min={0}
            max={130}
            decimalScale={2}
            decimalSeparator=","
            hideControls
            value={typedAge}
            onChange={setAge}
          />
          <Select
            w="8rem"
            aria-label={t('cnsTemplatesPage.validation.ageUnitLabel', "Unité de l'âge")}
            allowDeselect={false}
            data={Object.entries(ageUnits).map(([value, { label }]) => ({
              value,
              label: t(label.key, label.french),
            }))}
            value={unit}
            onChange={(chosen) => setUnit(chosen as typeof unit)}
          />
        </Group>
      )}
      {run?.needs.establishment && (
        <Select
          label={t('cnsTemplatesPage.validation.establishment', "Lieu d'exercice")}
          description={t('cnsTemplatesPage.validation.ageWhy', 'requis par un code de ce template')}
          searchable
          clearable
          data={Object.entries(ESTABLISHMENT_LABELS).map(([value, label]) => ({ value, label }))}
          value={establishment}
          onChange={setEstablishment}
        />
      )}
      {!!run?.issues.length && (
        <ScrollArea.Autosize mah={260} viewportProps={{ tabIndex: 0 }}>
          <Stack gap="sm">
            {run.issues.map(({ sev, codeIdx, msg, ruleRef, pdfPage }) => (
              <Group key={`${codeIdx} ${msg}`} gap="sm" align="start" wrap="nowrap">
                <Badge variant="light" color={severities[sev].color} flex="none" tt="none">
                  {fastTextOf(run.rows.filter((_, row) => row === codeIdx)) ||
                    t('cnsTemplatesPage.validation.wholeTemplate', 'Ensemble du template')}
                </Badge>
                <Text>
                  {msg}
                  <Text span c="dimmed">
                    {ruleRef && ` — ${ruleRef}`}
                  </Text>{' '}
                  <PdfPage {...{ pdfUrl }} page={pdfPage} />
                </Text>
              </Group>
            ))}
          </Stack>
        </ScrollArea.Autosize>
      )}
      {!!run?.notes.length && <ManualRemarks notes={run.notes} pdfUrl={pdfUrl} />}
    </Stack>
  );
}

/**
 * Links to one page of the PDF through the #page fragment that browsers' PDF viewers understand.
 * Callers need no test of their own: a missing page, page 0 or an empty URL gives nothing.
 */
function PdfPage({ pdfUrl, page }: { pdfUrl: string; page?: number | null }) {
  const { t } = useTranslation();
  if (!page || !pdfUrl) return null;
  return (
    <Anchor href={`${pdfUrl}#page=${page}`} target="_blank">
      {t('cnsTemplatesPage.validation.openPdf', 'p. {{page}}', { page })}
    </Anchor>
  );
}

/** Remarks of the nomenclature that no rule can judge. */
function ManualRemarks({ notes, pdfUrl }: { notes: TemplateCheckResult['notes']; pdfUrl: string }) {
  const { t } = useTranslation();
  // No item is opened by default, so the count in the header is what first tells the user that
  // there is something to read. A remark's text is split at its line breaks, and each line becomes
  // a list item.
  return (
    <Accordion variant="contained">
      <Accordion.Item value="remarks">
        <Accordion.Control>
          {t('cnsTemplatesPage.validation.manualRemarques', 'REMARQUES à vérifier à la main ({{count}})', {
            count: notes.length,
          })}
        </Accordion.Control>
        <Accordion.Panel>
          <Stack gap="sm">
            <Text c="dimmed">
              {t(
                'cnsTemplatesPage.validation.manualRemarquesWhy',
                "Ces remarques du Livre bleu concernent des codes de ce template. Le contrôle automatique n'en couvre pas tous les points : lisez-les.",
              )}
            </Text>
            {notes.map(({ scope, codes, page, text }) => (
              <div key={`${scope} ${text}`}>
                <Text span fw={600}>
                  {scope}
                </Text>
                <Text span c="dimmed">
                  {scope && ' — '}
                  {codes.join(', ')}
                  {page && pdfUrl && ' · '}
                </Text>
                <PdfPage {...{ pdfUrl, page }} />
                <List>
                  {text.split('\n').map((line) => (
                    <List.Item key={line}>{line}</List.Item>
                  ))}
                </List>
              </div>
            ))}
          </Stack>
        </Accordion.Panel>
      </Accordion.Item>
    </Accordion>
  );
}

/**
 * Green needs all three: no issues, no unknown codes and no failure. A failed run that found no
 * issues therefore gets no badge at all, and the red alert in the panel speaks for it.
 */
function Summary({ run: { issues, unknownCodes, hasFailed } }: { run: TemplateCheckResult }) {
  const { t } = useTranslation();
  if (!issues.length && !unknownCodes.length && !hasFailed) {
    return (
      <Badge variant="light" color="green" tt="none">
        {t('cnsTemplatesPage.validation.clean', 'Aucun problème détecté')}
      </Badge>
    );
  }
  // One badge for each severity that occurs: two errors and one info give a red 2 and a gray 1,
  // with nothing for warnings, because a count of 0 yields false, which React does not draw.
  return Object.entries(severities).map(([severity, { color, label }]) => {
    const count = issues.filter(({ sev }) => sev === severity).length;
    return (
      count > 0 && (
        <Badge key={severity} variant="light" color={color} tt="none">
          {t(label.key, label.french)}
          {colon()} {count}
        </Badge>
      )
    );
  });
}

/**
 * Explains why specialty rules did not take part in the check. A key means the specialty is known
 * and nothing needs saying. Without one, another nomenclature is tested first, then a recorded
 * specialty without equivalent, and what remains is a doctor with no specialty recorded.
 */
function SpecialtyNote({ specialty: { key, unmapped, otherNomenclature } }: Pick<Props, 'specialty'>) {
  const { t } = useTranslation();
  if (key) return null;
  if (otherNomenclature) {
    return (
      <Alert>
        {t(
          'cnsTemplatesPage.validation.otherNomenclature',
          "Le Livre bleu ne couvre pas la nomenclature « {{name}} ». Les règles de cumul et de suffixe ne s'appliquent donc pas à ces codes.",
          { name: otherNomenclature },
        )}
      </Alert>
    );
  }
  return (
    <Alert color="yellow">
      {unmapped
        ? t(
            'cnsTemplatesPage.validation.unmappedSpecialty',
            "La spécialité enregistrée n'a pas d'équivalent dans le Livre bleu : les contrôles liés à la spécialité sont ignorés.",
          )
        : t(
            'cnsTemplatesPage.validation.noSpecialty',
            'Aucune spécialité enregistrée pour ce médecin. Renseignez-la dans la fiche du médecin pour activer les contrôles de spécialité.',
          )}
    </Alert>
  );
}
