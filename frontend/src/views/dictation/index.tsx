import { useEffect } from "react";
import { downloadSpeechModel, checkSpeechModel, useSpeechModel } from "../../bridge/speech";
import { Button } from "../../components/Button";
import { SpeechModelDownload } from "../../components/SpeechModelDownload";
import { Card, CardRow, Page } from "../../components/Page";
import { t } from "../../texts";

/** Download of the speech model, also again if it is damaged. */
export default function Dictation() {
  const model = useSpeechModel();
  useEffect(() => void checkSpeechModel().catch(() => undefined), []);
  return (
    <Page
      title={t("Dictation", "Diktování")}
      lead={t(
        "Press the microphone beside Send and say what you want to write. Recordings become text, too. All of it on this computer.",
        "Stiskněte mikrofon vedle tlačítka Odeslat a řekněte, co chcete napsat. Na text se převedou i nahrávky. Všechno v tomto počítači.",
      )}
    >
      <SpeechModelDownload />
      {model?.ready && !model.downloading && (
        <Card>
          <CardRow
            title={t("Tavrel understands speech", "Tavrel rozumí řeči")}
            detail={t(
              "If it fails to understand anything at all, the downloaded file may be damaged.",
              "Pokud nerozumí vůbec ničemu, může být stažený soubor poškozený.",
            )}
          >
            <Button onPress={() => downloadSpeechModel(true)}>{t("Download again", "Stáhnout znovu")}</Button>
          </CardRow>
        </Card>
      )}
    </Page>
  );
}
