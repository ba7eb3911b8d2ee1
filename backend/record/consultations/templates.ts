/*
 * Lists, adds, changes and deletes named texts that belong to a type of consultation data. Adding
 * and updating first go through one shared check of type and name, then write, then announce the
 * change. The list uses the same SQL condition as that check, so the templates of a type that is
 * switched off stay stored but are not listed.
 */
import type { ConsultationTemplate } from '#shared/records/consultations.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';

type TemplateInput = Pick<ConsultationTemplate, 'consultation_data_type_id' | 'name' | 'text'>;

/** Only active types that hold free text have templates. */
const isTextType = sql`coalesce(type.is_active, 1) = 1 AND type.is_health_parameters IS NOT 1
  AND type.is_icd10 IS NOT 1`;

/** Lists the templates of one type, or of all. */
export function listConsultationDataTemplates(db: Database, typeId?: number): ConsultationTemplate[] {
  // Without a typeId the coalesce falls back to type.id, which equals itself, so the condition
  // lets all text types through.
  return db.all`SELECT template.*, type.name AS consultation_data_type_name
    FROM consultation_data_templates AS template
    JOIN consultation_data_types AS type ON type.id = consultation_data_type_id
    WHERE ${isTextType} AND type.id = coalesce(${typeId}, type.id)
    ORDER BY type.position, lower(template.name), template.id`;
}

export function addConsultationDataTemplate({ db, doctor }: DoctorData, template: TemplateInput): number {
  checkTemplate(db, template, null);
  const { id } = db.run`INSERT INTO consultation_data_templates (consultation_data_type_id, name, text)
    VALUES (${template.consultation_data_type_id}, ${template.name}, ${template.text})`;
  announce('consultationTemplates', doctor);
  return id;
}

export function updateConsultationDataTemplate(
  { db, doctor }: DoctorData,
  id: number,
  template: TemplateInput,
) {
  // Runs before the write and gets the template's own id, so that saving it under an unchanged
  // name is no clash.
  checkTemplate(db, template, id);
  const { changes } = db.run`UPDATE consultation_data_templates
    SET consultation_data_type_id = ${template.consultation_data_type_id}, name = ${template.name},
      text = ${template.text}, updated_at = CURRENT_TIMESTAMP
    WHERE id = ${id}`;
  // An unknown id changes no row, which must be noticed before anything is announced.
  if (!changes) refuse('not_found');
  announce('consultationTemplates', doctor);
  return { changes };
}

/**
 * Deleting an id that is already gone is not refused: it returns zero changes.
 */
export function deleteConsultationDataTemplate({ db, doctor }: DoctorData, id: number) {
  const { changes } = db.run`DELETE FROM consultation_data_templates WHERE id = ${id}`;
  announce('consultationTemplates', doctor);
  return { changes };
}

function checkTemplate(db: Database, template: TemplateInput, id: number | null): void {
  const { consultation_data_type_id: typeId, name } = template;
  if (!db.value`SELECT 1 FROM consultation_data_types AS type WHERE id = ${typeId} AND ${isTextType}`)
    refuse('Consultation templates are only available for active text blocks');
  // IS NOT also works with null: for a new template no row is left out, for template 7 its own row
  // is. The same name may stand under another type.
  const isTaken = db.value`SELECT 1 FROM consultation_data_templates
    WHERE consultation_data_type_id = ${typeId} AND name = ${name} AND id IS NOT ${id}`;
  if (isTaken) refuse('consultation_template_name_taken');
}
