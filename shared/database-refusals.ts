/** What a person reads when a doctor's database can't be opened. The file is left as it was found. */
export const databaseRefusals = {
  database_missing:
    'La base de données de ce médecin est introuvable. Vérifiez que le disque qui la contient est branché.',
  database_damaged:
    'Le fichier de la base de données est endommagé ou n’est pas une base de données. Il n’a pas été modifié. Restaurez une sauvegarde.',
  database_read_only:
    'La base de données est en lecture seule. Vérifiez que votre compte a le droit de modifier le fichier et son dossier.',
  database_newer:
    'Cette base de données vient d’une version plus récente du programme. Installez la dernière version pour l’ouvrir.',
  disk_full:
    'Le disque est plein. Libérez de la place, puis réessayez ; la base de données n’a pas été modifiée.',
} as const;

export type DatabaseRefusal = keyof typeof databaseRefusals;
