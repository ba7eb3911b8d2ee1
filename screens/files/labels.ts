import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';

/** Databases hold the built-in labels in English. They are translated until somebody renames them. */
const builtInNames = new Map<string, Text>([
  ['Analyses', text('fileLabels.builtIn.analyses', 'Analyses')],
  ['Medical imaging', text('fileLabels.builtIn.imaging', 'Imagerie médicale')],
  ['Medical reports', text('fileLabels.builtIn.reports', 'Rapports médicaux')],
]);

export function withShownName<Label extends { name: string }>(label: Label, t: TFunction): Label {
  const name = builtInNames.get(label.name);
  return name ? { ...label, name: t(name.key, name.french) } : label;
}

/** The practice's file labels in their order. */
export function useFileLabels() {
  const { t } = useTranslation();
  const query = useAnswer('get-file-labels', {});
  const labels = (query.data ?? []).map((label) => withShownName(label, t));
  return { query, labels, labelsById: new Map(labels.map((label) => [label.id, label])) };
}
