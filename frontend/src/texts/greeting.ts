import { t } from ".";

export function greeting(name: string, hour = new Date().getHours()): string {
  const words =
    hour < 5 || hour >= 18
      ? t("Good evening", "Dobrý večer")
      : hour < 11
        ? t("Good morning", "Dobré ráno")
        : t("Hello", "Dobrý den");
  return name ? `${words}, ${name}` : words;
}
