/*
 * Defines the options of a history list: which categories it holds, which one it opens on and
 * whether the user may change that. Reading and writing translate between the stored marker for
 * all categories and the empty array that the editor works with. The editor keeps the opening
 * category within the chosen ones, so the two fields must be changed together.
 */
import { MultiSelect, Select, Switch } from '@mantine/core';
import { ALL_CATEGORIES, limitedCategories } from '#shared/records/layout/categories.ts';
import type { BlockOptions } from '../../extension-points.ts';
import { historyCategoryLabel } from '../category-label.ts';
import type { LayoutVocabulary } from '../vocabulary.ts';

interface Values {
  /** Empty for all categories. */
  categories: string[];
  showCategorySelect: boolean;
  /**
   * Either ALL_CATEGORIES or one category key.
   */
  defaultCategory: string;
}

export const historyListOptions: BlockOptions<Values> = {
  // A new block holds all categories, opens on all of them and lets the user choose.
  read: (item) => ({
    categories: (item && limitedCategories(item)) ?? [],
    showCategorySelect: item?.showCategorySelect ?? true,
    defaultCategory: item?.defaultCategory ?? ALL_CATEGORIES,
  }),
  // The reverse of read: an empty array becomes ALL_CATEGORIES again, so clearing the field means
  // no limit rather than an empty list.
  write: (values) => ({
    ...values,
    categories: values.categories.length > 0 ? values.categories : ALL_CATEGORIES,
  }),
  summary(item, vocabulary) {
    const { t } = vocabulary;
    // Stays undefined when the item isn't limited, and the summary then says that all categories
    // are shown.
    const value = limitedCategories(item)
      ?.map((category) => labelOf(category, vocabulary))
      .join(', ');
    // Compares with false, so an item that lacks the setting counts as changeable, just as read
    // assumes.
    return [
      value
        ? t('patientLayoutBuilder.meta.categories', 'Catégories : {{value}}', { value })
        : t('patientLayoutBuilder.meta.categoriesAll', 'Catégories : toutes'),
      item.showCategorySelect === false
        ? t('patientLayoutBuilder.meta.categorySelectDisabled', 'Choix de la catégorie masqué')
        : t('patientLayoutBuilder.meta.categorySelectEnabled', 'La catégorie peut être changée'),
      t('patientLayoutBuilder.meta.defaultCategory', 'À l’ouverture : {{value}}', {
        value: labelOf(item.defaultCategory ?? ALL_CATEGORIES, vocabulary),
      }),
    ];
  },
  Editor({ values, onChange, vocabulary }) {
    const { t, historyCategories } = vocabulary;
    const { categories, defaultCategory } = values;
    const known = historyCategories.map(({ key }) => key);
    // Joins the known categories with those the block already uses, so a stored category that is
    // no longer known keeps its option and label. The Set removes duplicates: known a, b with
    // chosen b, c gives a, b, c. ALL_CATEGORIES is taken out, as it can't be combined with others
    // and has its own entry in the second field.
    const choices = [...new Set([...known, ...categories, defaultCategory])]
      .filter((value) => value !== ALL_CATEGORIES)
      .map((value) => ({ value, label: labelOf(value, vocabulary) }))
      .sort((one, other) => one.label.localeCompare(other.label));
    const all = { value: ALL_CATEGORIES, label: labelOf(ALL_CATEGORIES, vocabulary) };
    // An empty list admits every category. With a and b chosen and b as the opening category,
    // removing b resets the opening to all, while removing both leaves b in place.
    const isIn = (list: string[], category: string) => list.length === 0 || list.includes(category);
    return (
      <>
        <MultiSelect
          label={t('patientLayoutBuilder.editor.categories', 'Catégories')}
          placeholder={categories.length === 0 ? all.label : undefined}
          searchable
          hidePickedOptions
          data={choices}
          value={categories}
          // A list that opens on a category which it doesn't hold would be empty.
          onChange={(chosen) =>
            onChange({
              ...values,
              categories: chosen,
              defaultCategory: isIn(chosen, defaultCategory) ? defaultCategory : ALL_CATEGORIES,
            })
          }
        />
        <Select
          label={t('patientLayoutBuilder.editor.defaultCategory', 'Catégorie à l’ouverture')}
          data={[all, ...choices.filter(({ value }) => isIn(categories, value))]}
          value={defaultCategory}
          allowDeselect={false}
          onChange={(chosen) => chosen && onChange({ ...values, defaultCategory: chosen })}
        />
        <Switch
          label={t('patientLayoutBuilder.meta.categorySelectEnabled', 'La catégorie peut être changée')}
          checked={values.showCategorySelect}
          onChange={(event) => onChange({ ...values, showCategorySelect: event.currentTarget.checked })}
        />
      </>
    );
  },
};

/**
 * The vocabulary's own label wins; the fallback covers "all", consultation types and keys that
 * nothing describes.
 */
const labelOf = (category: string, { historyCategories, consultationTypes, t }: LayoutVocabulary) =>
  historyCategories.find(({ key }) => key === category)?.label ??
  historyCategoryLabel(category, consultationTypes, t);
