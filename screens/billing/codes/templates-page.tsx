/*
 * Shows each template as a card of its own, with a name, a list of acts and a check against the
 * Livre bleu, plus one blank card while a template is being added. The page fetches the templates
 * and tables once and passes the tables to the cards. Each card holds its own typing and saves by
 * itself. Stored codes are a JSON text: `linesOf` turns it into editor lines, `rowsOf` reduces
 * those to the filled ones, and `codesOf` writes the text again.
 */
import { Alert, Anchor, Button, Group, Paper, Stack, Text, TextInput } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type LivreBleu, livreBleuSpecialtyOf } from '#rules/rules.ts';
import { blankCodeLine, type CnsCodeLine } from '#shared/billing/act-line.ts';
import { suffixSlots } from '#shared/billing/codes/suffixes.ts';
import { fastTextOf, readTemplateCodes } from '#shared/billing/fast-text.ts';
import type { Pricing } from '#shared/billing/pricing.ts';
import { specialityLabel } from '#shared/doctors/specialities.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { type RecordEdit, useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty, Failed } from '../../ui/pages/states.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { useActLines } from '../entry/acts/act-lines.ts';
import { LineEditor } from '../entry/acts/line-editor.tsx';
import { usePricing } from '../entry/acts/reference-data.ts';
import { LivreBleuValidationPanel } from './validation-panel.tsx';

/** Named lists of acts that invoice entry offers, each of which can be checked against the nomenclature's rules. */
export function CnsTemplatesPage() {
  const { t } = useTranslation();
  const templates = useAnswer('get-cns-codes-templates', {});
  const { data: livreBleu, error: unloaded } = useAnswer('fetch-cns-livre-bleu-data', {});
  const { pricing, error, retry } = usePricing(null);
  const [isAdding, setAdding] = useState(false);
  // Either table may still be absent. Without the Livre bleu the cards lose their hints and the
  // check, but can still be edited and saved.
  const tables = { livreBleu, pricing: pricing ?? noPrices };
  return (
    <SettingsPage
      mainAction={
        <Button disabled={isAdding} onClick={() => setAdding(true)}>
          {t('cnsTemplatesPage.addTemplate', 'Nouveau modèle')}
        </Button>
      }
    >
      <Stack gap="lg">
        {error && <Failed error={error} retry={retry} />}
        {unloaded && !livreBleu && (
          <Alert color="red" role="alert">
            {t(
              'cnsTemplatesPage.loadFailed',
              "Le Livre bleu n'a pas pu être chargé : le contrôle des codes est indisponible.",
            )}
          </Alert>
        )}
        {livreBleu && (
          <Text c="dimmed">
            {t('cnsTemplatesPage.basedOn', 'Contrôles basés sur le Livre bleu, version {{version}}.', {
              version: livreBleu.meta.version,
            })}{' '}
            {livreBleu.meta.pdfUrl && (
              <Anchor href={livreBleu.meta.pdfUrl} target="_blank">
                {t('cnsTemplatesPage.openLivreBleu', 'Ouvrir le PDF')}
              </Anchor>
            )}
          </Text>
        )}
        {isAdding && <TemplateCard {...tables} onClose={() => setAdding(false)} />}
        <Answered
          by={templates}
          empty={
            !isAdding && (
              <Empty>{t('cnsTemplatesPage.none', 'Un modèle facture plusieurs actes d’un clic.')}</Empty>
            )
          }
        >
          {(all) => all.map((template) => <TemplateCard key={template.id} {...tables} template={template} />)}
        </Answered>
      </Stack>
    </SettingsPage>
  );
}

/** A template stores no prices, so it can be edited without the tables. */
const noPrices: Pricing = { codes: {}, indexes: [] };

type Template = AnswerOf<'get-cns-codes-templates'>[number];

interface CardProps {
  /** Without it, the card is a new template. */
  template?: Template;
  livreBleu?: LivreBleu;
  pricing: Pricing;
  onClose?(): void;
}

/**
 * One component for both uses: with `template` it updates or deletes, without it it adds and can
 * be cancelled. The text fields start from the template, and later versions of the prop reach them
 * only through the comparison during render below.
 */
function TemplateCard({ template, livreBleu, pricing, onClose }: CardProps) {
  const { t } = useTranslation();
  const doctor = useAnswer('get-doctor', {}).data;
  const specialty = livreBleuSpecialtyOf(doctor);
  // The template as it was when its typing began. Until then, the card follows the stored one.
  const [begun, setBegun] = useState(template);
  // The last `template` prop seen, kept apart from `begun` so that a new version is noticed
  // exactly once, even when unsaved typing keeps it from being taken over.
  const [latest, setLatest] = useState(template);
  // Recomputed only when the codes text changes, so the parsed lines keep their identity from one
  // render to the next.
  const stored = useMemo(() => linesOf(begun?.codes), [begun?.codes]);
  const [name, setName] = useState(template?.name ?? '');
  const [lines, change] = useActLines(stored);
  const [isUnnamed, setUnnamed] = useState(false);
  const rows = rowsOf(lines);
  // Compares what would be stored, not the raw input: spaces around the name and lines without a
  // code don't count as a change.
  const isChanged = name.trim() !== (begun?.name ?? '').trim() || fastTextOf(rows) !== fastTextOf(stored);
  // State is set during render, so React renders again with the new values before showing the old
  // ones. `latest` has to be set first and in every case, or the condition would stay true and the
  // render would repeat without end. If the user has typed something, `begun` and the fields stay
  // as they are, and the save still starts from the version they saw.
  if (template !== latest) {
    setLatest(template);
    if (template && !isChanged) {
      setBegun(template);
      setName(template.name);
      change(() => linesOf(template.codes));
    }
  }
  const unsaved = useUnsaved(isChanged);
  // Closes only if `giveUp` resolves to a truthy value, so a refusal keeps the card and its
  // typing.
  const cancel = async () => (await unsaved.giveUp()) && onClose?.();
  const nameLabel = t('cnsTemplatesPage.templateName', 'Nom du modèle');
  const done = t('cnsTemplatesPage.templateUpdated', 'Modèle enregistré.');
  const add = useAction('add-cns-codes-templates', { done, onSuccess: onClose });
  const saveEdit = useRecordEdits('update-cns-codes-templates');
  const update = useMutation({
    async mutationFn(typed: ReturnType<typeof valuesOf>) {
      let written = typed;
      const edit: RecordEdit<'update-cns-codes-templates', Template, typeof typed> = {
        record: begun ?? null,
        read: valuesOf,
        // Acts of two versions would add up to an invoice that nobody meant.
        write(values) {
          // `write` receives the values that are finally sent, which can differ from `typed`. They
          // are kept so that `onSuccess` can put them into the card.
          written = values;
          return { id: begun!.id, ...values };
        },
        // The codes are shown as the short text used for typing acts, since the stored JSON would
        // mean little to a reader.
        describe: (field) => ({
          name: field === 'name' ? nameLabel : t('invoiceLines.label', 'Actes'),
          ...(field === 'codes' && { show: (codes) => fastTextOf(rowsOf(linesOf(String(codes)))) }),
        }),
      };
      await saveEdit(edit, typed);
      return written;
    },
    onError: notifyError,
    onSuccess(written, typed) {
      notifySuccess(done);
      // Moves the starting point to what was written, so the card counts as unchanged without
      // waiting for the list to be fetched again.
      setBegun((begun) => begun && { ...begun, ...written });
      // The user may have chosen the other version, and typed on since.
      setName((now) => (now === typed.name ? written.name : now));
      // Compared in stored form, as the editor's lines may include blank ones and are different
      // objects from those that were sent.
      change((now) => (codesOf(rowsOf(now)) === typed.codes ? linesOf(written.codes) : now));
    },
  });
  const remove = useAction('delete-cns-codes-templates', {
    done: t('cnsTemplatesPage.templateDeleted', 'Modèle supprimé.'),
  });
  const isBusy = add.isPending || update.isPending || remove.isPending;
  // `LineEditor` calls this too, through `onDone`, so the disabled button alone wouldn't prevent a
  // second save while one is running. The name is checked here for the same reason.
  const save = () => {
    setUnnamed(!name.trim());
    if (!name.trim() || isBusy) return;
    const codes = codesOf(rows);
    if (template) update.mutate({ name, codes });
    else add.mutate({ name, codes });
  };
  // Gives nothing for an empty line, before the Livre bleu has loaded, or for a specialty with
  // another nomenclature, where every code would look unknown. Otherwise it shows the description
  // on one line and the coefficient with a comma, so 12.5 reads "12,5". A code without an entry
  // gets the message in red.
  const hintOf = ({ code }: CnsCodeLine) => {
    if (!code || !livreBleu || specialty.otherNomenclature) return null;
    const entry = livreBleu.codes[code];
    return (
      <Text inherit lineClamp={2} c={entry ? undefined : 'var(--mantine-color-error)'}>
        {entry?.d?.replace(/\n/g, ' · ') ?? t('cnsTemplatesPage.codeUnknown', 'Code absent du Livre bleu')}
        {entry?.c && ` – ${t('cnsTemplatesPage.coefficient', 'coeff.')} ${String(entry.c).replace('.', ',')}`}
      </Text>
    );
  };
  return (
    <Paper p="md" withBorder data-template={template?.name ?? ''}>
      <Stack>
        <TextInput
          autoFocus={!template}
          aria-label={nameLabel}
          placeholder={nameLabel}
          value={name}
          error={
            isUnnamed &&
            !name.trim() &&
            t('cnsTemplatesPage.templateNameRequired', 'Donnez un nom à ce modèle.')
          }
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <LineEditor {...{ lines, change, pricing }} detail="codes" noteOf={hintOf} onDone={save} />
        {livreBleu && rows.length > 0 && (
          <LivreBleuValidationPanel
            codes={rows}
            {...{ livreBleu, specialty }}
            specialtyLabel={specialityLabel(doctor?.specialty_v2 ?? null)}
          />
        )}
        <Group justify="end" gap="sm">
          <Button
            variant="subtle"
            disabled={isBusy}
            onClick={template ? () => remove.mutate({ id: template.id }) : cancel}
          >
            {template ? t('invoiceHistory.remove', 'Supprimer') : t('ui.cancel', 'Annuler')}
          </Button>
          <Button variant="light" disabled={isBusy || !isChanged} onClick={save}>
            {t('ui.save', 'Enregistrer')}
          </Button>
        </Group>
      </Stack>
    </Paper>
  );
}

/**
 * Drops lines without a code and the empty suffix slots: a line with the suffixes "", "A" and ""
 * keeps just "A".
 */
const rowsOf = (lines: readonly CnsCodeLine[]) =>
  lines.flatMap(({ code, suffixes }) => (code ? { code, suffixes: suffixes.filter(Boolean) } : []));

/**
 * The suffixes are stored as one joined string under the key `prefixes`: code "X1" with "A" and
 * "B" becomes [{"code":"X1","prefixes":"AB"}]. Equal rows give equal text, which the card uses to
 * compare them.
 */
const codesOf = (rows: ReturnType<typeof rowsOf>): string =>
  JSON.stringify(rows.map(({ code, suffixes }) => ({ code, prefixes: suffixes.join('') })));

/**
 * Parses the stored codes and writes them again, so that two spellings of the same acts come out
 * as the same text and don't pass for a difference.
 */
const valuesOf = ({ name, codes }: Template) => ({ name, codes: codesOf(rowsOf(linesOf(codes))) });

/**
 * Takes `undefined` for a new card. Each entry gets a fresh blank line to fill, so no two lines
 * share an object, and its suffixes go back into the editor's slots. Entries without a code are
 * left out.
 */
const linesOf = (codes: string | undefined): CnsCodeLine[] =>
  readTemplateCodes(codes).flatMap(({ code, suffixes }) =>
    code ? { ...blankCodeLine(), code, suffixes: suffixSlots([...suffixes]) } : [],
  );
