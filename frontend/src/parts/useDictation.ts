import { useEffect, useRef, useState } from "react";
import { toBase64 } from "../bridge/base64";
import type { WriteText } from "../bridge/drafts";
import { openMicrophone } from "../bridge/microphone";
import { lookForSpeechModel, speechAction, spokenLanguage } from "../bridge/speech";
import { type Store, createStore } from "../bridge/store";
import { t } from "../texts";
import { Clip } from "./clip";

/** Maximum length of a recording in seconds. The back end rejects longer ones. */
export const longestClip = 300;
const patience = 5000;

/** Volume and duration of the recording, for display. */
export interface Voice {
  /** Volumes from 0 to 1, twenty per second. Empty until the microphone delivers audio. */
  levels: number[];
  seconds: number;
  hasVoice: boolean;
}

interface Talk {
  clip: Clip;
  close?: () => void;
  /**
   * The text before the dictation, and the text last written to the field. If the user has edited that, it is not
   * replaced.
   */
  before: string;
  written: string;
  /** The final text so far, and the drafts of the rest. */
  heard: string;
  drafts: string;
  drafting?: Promise<void>;
  sends: boolean;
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
  const [offers, setOffers] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const [heardNothing, setHeardNothing] = useState(false);
  const [isSpoken, setSpoken] = useState(false);
  const voice = useRef<Store<Voice>>(undefined);
  voice.current ??= createStore<Voice>({ levels: [], seconds: 0, hasVoice: false });
  const talk = useRef<Talk>(undefined);
  const latest = useRef(field);
  latest.current = field;

  /** Updates the field with the current text. If the user has edited it, only appends `words`. */
  const write = (current: Talk, words = "") => {
    const { before, written, heard, drafts } = current;
    const next = join(join(before, heard), drafts);
    latest.current.onChange((text) => {
      if (text !== written) return join(text, words);
      current.written = next;
      return next;
    });
  };

  const draft = async (current: Talk) => {
    const sound = current.clip.takeNext();
    const words = sound && (await transcribe(sound, true));
    if (!words) return;
    current.drafts = join(current.drafts, words);
    write(current, words);
  };

  const hearProperly = async (current: Talk) => {
    const { sound, settle } = current.clip.takeUnsettled();
    const text = await transcribe(sound);
    settle();
    current.heard = join(current.heard, text || current.drafts);
    current.drafts = "";
    write(current);
  };

  const finish = async (current: Talk) => {
    const { clip } = current;
    if (!clip.hasVoice) return setHeardNothing(true);
    await current.drafting;
    // Skips the last draft before sending, since the final text replaces it. A text that the user has edited gets only
    // drafts.
    if (current.sends && latest.current.text === current.written) clip.takeNext();
    else await draft(current);
    await hearProperly(current);
    if (!current.heard) setHeardNothing(true);
  };

  const end = async (sends = false) => {
    const current = talk.current;
    if (!current) return;
    current.sends ||= sends;
    setSending(current.sends);
    if (current.ended) return;
    current.ended = true;
    current.close?.();
    setState("finishing");
    try {
      await finish(current);
      if (current.sends) setSpoken(true);
    } catch (failure) {
      setProblem(failure);
    }
    talk.current = undefined;
    setState("off");
    setSending(false);
  };

  const hear = (current: Talk, piece: Float32Array<ArrayBuffer>) => {
    if (current.ended) return;
    const { clip } = current;
    const level = clip.add(piece);
    voice.current!.set(({ levels }) => ({
      levels: [...levels.slice(-59), Math.min(1, level * 5)],
      seconds: clip.seconds,
      hasVoice: clip.hasVoice,
    }));
    if (clip.seconds >= longestClip - 0.1) return void end();
    if (clip.hasPause && !current.drafting)
      current.drafting = draft(current)
        .then(() => (clip.isFull ? hearProperly(current) : undefined)) // shortens the wait at the end
        .catch(() => undefined) // tried again with the next audio
        .finally(() => (current.drafting = undefined));
  };

  const begin = async () => {
    setProblem(undefined);
    setHeardNothing(false);
    const { ready, downloading } = await lookForSpeechModel();
    if (!ready || downloading) setOffers(true);
    if (!ready || talk.current) return;
    const before = latest.current.text;
    const current: Talk = {
      clip: new Clip(),
      before,
      written: before,
      heard: "",
      drafts: "",
      sends: false,
      ended: false,
    };
    talk.current = current;
    voice.current!.set({ levels: [], seconds: 0, hasVoice: false });
    setState("listening");
    void speechAction("warm", {});
    try {
      const close = await openMicrophone(
        (piece) => hear(current, piece),
        () => void end(),
      );
      if (current.ended) close();
      current.close = close;
    } catch (failure) {
      if (current.ended) return;
      talk.current = undefined;
      setState("off");
      setProblem(explainMicrophone(failure));
    }
  };

  // Sends only after the field contains the last words.
  useEffect(() => {
    if (!isSpoken) return;
    setSpoken(false);
    if (latest.current.text.trim()) void latest.current.onSend();
  }, [isSpoken]);

  useEffect(() => {
    if (!heardNothing) return;
    const timer = setTimeout(() => setHeardNothing(false), patience);
    return () => clearTimeout(timer);
  }, [heardNothing]);

  // Stops recording when the field is removed. The last words are still written.
  const leave = useRef(end);
  leave.current = end;
  useEffect(() => () => void leave.current(), []);

  return {
    state,
    /** The text is sent after the last words. */
    isSending,
    problem,
    heardNothing,
    /** Whether to show the box with the download of the speech model. */
    offers,
    closeOffer: () => setOffers(false),
    voice: voice.current,
    begin,
    end,
  };
}
