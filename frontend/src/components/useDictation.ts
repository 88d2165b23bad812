import { useEffect, useRef, useState } from "react";
import { toBase64 } from "../bridge/base64";
import type { WriteText } from "../bridge/drafts";
import { openMicrophone } from "../bridge/microphone";
import { checkSpeechModel, speechAction, spokenLanguage } from "../bridge/speech";
import { type Store, createStore } from "../bridge/store";
import { t } from "../texts";
import { AudioClip } from "./audioClip";

/** Maximum length of a recording in seconds. The back end rejects longer ones. */
export const maxRecordingSeconds = 300;
const silenceNoticeTime = 5000;

/** Volume and duration of the recording, for display. */
export interface RecordingLevels {
  /** Volumes from 0 to 1, twenty per second. Empty until the microphone delivers audio. */
  levels: number[];
  seconds: number;
  hasVoice: boolean;
}

interface DictationSession {
  clip: AudioClip;
  close?: () => void;
  /**
   * The text before the dictation, and the text last written to the field. If the user has edited that, it is not
   * replaced.
   */
  before: string;
  written: string;
  /** The final text so far, and the drafts of the rest. */
  finalText: string;
  draftText: string;
  drafting?: Promise<void>;
  sendsAtEnd: boolean;
  ended: boolean;
}

const join = (before: string, spoken: string) =>
  before && spoken ? `${before}${/\s$/.test(before) ? "" : " "}${spoken}` : before || spoken;

const transcribe = async (sound: Blob, draft = false) =>
  (await speechAction("transcribe", { audio: await toBase64(sound), language: spokenLanguage(), draft })).text;

/** Returns a message for an error of the browser's microphone API. */
function explainMicrophone(failure: unknown): unknown {
  const name = failure instanceof Error ? failure.name : "";
  if (name === "NotAllowedError" || name === "SecurityError")
    return t(
      "This system doesn't let Tavrel use the microphone. Allow it in the system's settings.",
      "Systém nedovolí Tavrelu používat mikrofon. Povolte to v nastavení systému.",
    );
  if (["OverconstrainedError", "NotFoundError", "NotReadableError", "TypeError"].includes(name))
    return t(
      "Tavrel finds no microphone. Plug one in and try again.",
      "Tavrel nenašel žádný mikrofon. Připojte ho a zkuste to znovu.",
    );
  return failure;
}

interface Field {
  text: string;
  onChange: WriteText;
  onSend: () => unknown;
}

/**
 * Writes speech into a text field while the user speaks: a draft at each pause, replaced by a better transcription when
 * there is enough audio, or at the end.
 */
export function useDictation(field: Field) {
  const [state, setState] = useState<"off" | "listening" | "finishing">("off");
  const [isSending, setSending] = useState(false);
  const [offersDownload, setOffersDownload] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const [isSilent, setSilent] = useState(false);
  const [isReadyToSend, setReadyToSend] = useState(false);
  const recordingLevels = useRef<Store<RecordingLevels>>(undefined);
  recordingLevels.current ??= createStore<RecordingLevels>({ levels: [], seconds: 0, hasVoice: false });
  const session = useRef<DictationSession>(undefined);
  const latest = useRef(field);
  latest.current = field;

  /** Updates the field with the current text. If the user has edited it, only appends `words`. */
  const write = (current: DictationSession, words = "") => {
    const { before, written, finalText, draftText } = current;
    const next = join(join(before, finalText), draftText);
    latest.current.onChange((text) => {
      if (text !== written) return join(text, words);
      current.written = next;
      return next;
    });
  };

  const transcribeDraft = async (current: DictationSession) => {
    const sound = current.clip.takeDraftAudio();
    const words = sound && (await transcribe(sound, true));
    if (!words) return;
    current.draftText = join(current.draftText, words);
    write(current, words);
  };

  const transcribeFinal = async (current: DictationSession) => {
    const { sound, markAsFinal } = current.clip.takeFinalAudio();
    const text = await transcribe(sound);
    markAsFinal();
    current.finalText = join(current.finalText, text || current.draftText);
    current.draftText = "";
    write(current);
  };

  const finish = async (current: DictationSession) => {
    const { clip } = current;
    if (!clip.hasVoice) return setSilent(true);
    await current.drafting;
    // Skips the last draft before sending, since the final text replaces it. A text that the user has edited gets only
    // drafts.
    if (current.sendsAtEnd && latest.current.text === current.written) clip.takeDraftAudio();
    else await transcribeDraft(current);
    await transcribeFinal(current);
    if (!current.finalText) setSilent(true);
  };

  const end = async (sendsAtEnd = false) => {
    const current = session.current;
    if (!current) return;
    current.sendsAtEnd ||= sendsAtEnd;
    setSending(current.sendsAtEnd);
    if (current.ended) return;
    current.ended = true;
    current.close?.();
    setState("finishing");
    try {
      await finish(current);
      if (current.sendsAtEnd) setReadyToSend(true);
    } catch (failure) {
      setProblem(failure);
    }
    session.current = undefined;
    setState("off");
    setSending(false);
  };

  const handleAudio = (current: DictationSession, piece: Float32Array<ArrayBuffer>) => {
    if (current.ended) return;
    const { clip } = current;
    const level = clip.add(piece);
    recordingLevels.current!.set(({ levels }) => ({
      levels: [...levels.slice(-59), Math.min(1, level * 5)],
      seconds: clip.seconds,
      hasVoice: clip.hasVoice,
    }));
    if (clip.seconds >= maxRecordingSeconds - 0.1) return void end();
    if (clip.hasPause && !current.drafting)
      current.drafting = transcribeDraft(current)
        .then(() => (clip.isFull ? transcribeFinal(current) : undefined)) // shortens the wait at the end
        .catch(() => undefined) // tried again with the next audio
        .finally(() => (current.drafting = undefined));
  };

  const begin = async () => {
    setProblem(undefined);
    setSilent(false);
    const { ready, downloading } = await checkSpeechModel();
    if (!ready || downloading) setOffersDownload(true);
    if (!ready || session.current) return;
    const before = latest.current.text;
    const current: DictationSession = {
      clip: new AudioClip(),
      before,
      written: before,
      finalText: "",
      draftText: "",
      sendsAtEnd: false,
      ended: false,
    };
    session.current = current;
    recordingLevels.current!.set({ levels: [], seconds: 0, hasVoice: false });
    setState("listening");
    void speechAction("warm", {});
    try {
      const close = await openMicrophone(
        (piece) => handleAudio(current, piece),
        () => void end(),
      );
      if (current.ended) close();
      current.close = close;
    } catch (failure) {
      if (current.ended) return;
      session.current = undefined;
      setState("off");
      setProblem(explainMicrophone(failure));
    }
  };

  // Sends only after the field contains the last words.
  useEffect(() => {
    if (!isReadyToSend) return;
    setReadyToSend(false);
    if (latest.current.text.trim()) void latest.current.onSend();
  }, [isReadyToSend]);

  useEffect(() => {
    if (!isSilent) return;
    const timer = setTimeout(() => setSilent(false), silenceNoticeTime);
    return () => clearTimeout(timer);
  }, [isSilent]);

  // Stops recording when the field is removed. The last words are still written.
  const leave = useRef(end);
  leave.current = end;
  useEffect(() => () => void leave.current(), []);

  return {
    state,
    /** The text is sent after the last words. */
    isSending,
    problem,
    isSilent,
    /** Whether to show the box with the download of the speech model. */
    offersDownload,
    closeOffer: () => setOffersDownload(false),
    recordingLevels: recordingLevels.current,
    begin,
    end,
  };
}
