// Plays the back end for tests of the service: ends to be started again, then crashes, then works until it is told to quit.
#include <stdio.h>
#include <string.h>

int main(int count, char **arguments) {
  char path[1024];
  snprintf(path, sizeof path, "%s\\starts.txt", arguments[count - 1]);
  FILE *starts = fopen(path, "a+");
  int number = 1;
  for (int letter; (letter = fgetc(starts)) != EOF;) number += letter == '\n';
  for (int each = 0; each < count; each++) fprintf(starts, each ? " %s" : "%s", arguments[each]);
  fputs("\n", starts);
  fclose(starts);
  if (number == 1) return 76;
  if (number == 2) return 5;
  char line[64];
  while (fgets(line, sizeof line, stdin))
    if (strcmp(line, "quit\n") == 0) return 0;
  return 1;
}
