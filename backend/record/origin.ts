/*
 * Names a doctor by his own database, else by the installation. A blank name from the database
 * goes straight to the doctor's code.
 */
import type { Origin } from '#shared/records/aggregate.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDoctorName } from '../core/data/installation.ts';
import { getDatabase } from '../db/doctor-databases.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';

export function originOf(doctor: DoctorCode): Origin {
  const db = getDatabase(doctor);
  const name = (db && doctorDisplayName(db)) ?? getDoctorName(doctor);
  return { doctorCode: doctor, doctorName: name?.trim() || doctor };
}
