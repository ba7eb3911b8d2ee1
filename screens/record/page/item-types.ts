/*
 * Finds the consultation or fixed data type that a layout item stands for, or undefined if there
 * is none.
 */
import type { ConsultationDataType } from '#shared/records/consultations.ts';
import type { FixedDataType } from '#shared/records/fixed-data.ts';
import type { LayoutItem } from '#shared/records/layout/layout.ts';
import { HEALTH_PARAMETERS } from '#shared/records/layout/vocabulary.ts';

/** The types that have a field. The history shows the texts of all types. */
export const hasField = (type: ConsultationDataType): boolean =>
  type.is_active !== 0 || Boolean(type.is_health_parameters);

/**
 * Health parameters are matched by their flag, even when inactive. Any other item, say of type 7,
 * needs a type with id 7 that is active or flagged.
 */
export const consultationTypeOf = (item: LayoutItem, types: readonly ConsultationDataType[]) =>
  types.find((type) =>
    item.type === HEALTH_PARAMETERS ? type.is_health_parameters : type.id === item.type && hasField(type),
  );

export const fixedDataTypeOf = (item: LayoutItem, types: readonly FixedDataType[]) =>
  types.find(({ id }) => id === item.type);
