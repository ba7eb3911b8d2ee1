/*
 * Brings the stored templates of three kinds into one shape that the panel and the dialog can
 * share. A text comes as one row, while medications and analyses come as one row per line and are
 * first grouped by their list's id. `templateOf` then turns each group into a template and keeps
 * its rows, which the dialog needs to detect and merge changes. The three requests are presented
 * as a single state with one list, one error and one way to load again.
 */
import { useMemo } from 'react';
import { groupsOf } from '#shared/group-by.ts';
import { blockOf } from '#shared/prescriptions/prescription.ts';
import type {
  AnalysesTemplateRow,
  MedicationsTemplateRow,
  TemplateKind,
  TextTemplate,
} from '#shared/prescriptions/templates.ts';
import { assignTextLineIds } from '#shared/records/text-lines.ts';
import { useAnswer } from '../../data/operations.ts';
import type { QueryState } from '../../ui/pages/states.tsx';
import type { Pickable } from '../composer/selection.ts';
import { priceText } from '../lines/price.ts';

export interface Template {
  /** The kind and the id, such as "text-3". */
  key: string;
  kind: TemplateKind;
  id: number;
  name: string;
  categoryId: number | null;
  withoutCheckboxes?: boolean;
  /** Its stored rows. */
  rows: readonly object[];
  /**
   * The pickable part is what goes into the composer; `label` and `details` are what the row's
   * boxes show of it.
   */
  lines: (Pickable & { label: string; details?: string[] })[];
}

interface Rows {
  text: TextTemplate;
  medicaments: MedicationsTemplateRow;
  analyses: AnalysesTemplateRow;
}

type Content = Pick<Template, 'id' | 'name' | 'categoryId' | 'withoutCheckboxes' | 'lines'>;

/**
 * The tuple type demands at least one row, because the id, name and category are read from the
 * first. The rows of a list are expected to repeat those three.
 */
const contentOf: { [Kind in TemplateKind]: (rows: readonly [Rows[Kind], ...Rows[Kind][]]) => Content } = {
  // Both kinds of line end are accepted: "a\r\nb" gives the lines "a" and "b". A text of null
  // gives one empty line, not none. The ids are assigned under a prefix with the template's id,
  // such as "template-3".
  text: ([{ id, name, text, template_category_id, without_checkboxes }]) => ({
    id,
    name,
    categoryId: template_category_id,
    withoutCheckboxes: !!without_checkboxes,
    lines: assignTextLineIds((text ?? '').split(/\r?\n/), `template-${id}`).map((textLine) => ({
      textLine,
      label: textLine.line_text,
    })),
  }),
  // Empty instructions or an empty price leave no blank line in the details.
  medicaments: (rows) => ({
    id: rows[0].medication_list_id,
    name: rows[0].medication_list_name,
    categoryId: rows[0].medication_template_category_id,
    lines: rows.map((row) => ({
      block: blockOf(row),
      label: row.full_name ?? '',
      details: [row.instructions ?? '', priceText(row)].filter(Boolean),
    })),
  }),
  // The box shows the untrimmed `desc`, while the picked analysis carries it trimmed beside its
  // own code and label.
  analyses: (rows) => ({
    id: rows[0].analyse_list_id,
    name: rows[0].analyse_list_name,
    categoryId: rows[0].analyse_template_category_id,
    lines: rows.map(({ code_id, code, label, desc }) => ({
      analysis: { cnsCodeId: code_id, code: code ?? '', label: label ?? '', desc: desc.trim() },
      label: desc,
    })),
  }),
};

/** A template from its stored rows, of which a text has one. */
export function templateOf(kind: TemplateKind, rows: readonly object[]): Template {
  // The cast is needed because TypeScript can't tie `kind` to the type of its rows here. The
  // caller must pass rows of that kind and at least one, since an empty array would throw.
  const content = (contentOf[kind] as (rows: readonly object[]) => Content)(rows);
  // The kind is part of the key because ids can repeat between kinds: "text-3" and "analyses-3"
  // are different templates.
  return { ...content, key: `${kind}-${content.id}`, kind, rows };
}

/** The templates of all three kinds in one shape, by name. */
export function useTemplates(): QueryState<Template[]> {
  const texts = useAnswer('get-prescription-template-text', {});
  const medicines = useAnswer('get-prescription-template-medicaments', {});
  const analyses = useAnswer('get-prescription-template-analyses', {});
  const data = useMemo(() => {
    // No list is given before all three answers are there, so a search can't run over a part of
    // the templates.
    if (!texts.data || !medicines.data || !analyses.data) return undefined;
    const templates = [
      ...texts.data.map((row) => templateOf('text', [row])),
      ...groupsOf(medicines.data, (row) => row.medication_list_id).map((rows) =>
        templateOf('medicaments', rows),
      ),
      ...groupsOf(analyses.data, (row) => row.analyse_list_id).map((rows) => templateOf('analyses', rows)),
    ];
    // Sorting in place is harmless, as the array was just built and the answers' own arrays are
    // untouched.
    return templates.sort((one, other) => one.name.localeCompare(other.name));
  }, [texts.data, medicines.data, analyses.data]);
  const answers = [texts, medicines, analyses];
  return {
    data,
    error: texts.error ?? medicines.error ?? analyses.error,
    isFetching: answers.some(({ isFetching }) => isFetching),
    // Loads all three again, whichever of them failed, and settles when they all have or rejects
    // with the first failure.
    refetch: () => Promise.all(answers.map(({ refetch }) => refetch())),
  };
}
