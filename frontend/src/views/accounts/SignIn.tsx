import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { KeyOrSignIn } from "./KeyOrSignIn";
import { SignInDialog } from "./SignInDialog";

/** The way in which this account's program finds out who the person is. */
export function SignIn(props: { account: Account; onClose: (connected: boolean) => void }) {
  return methodOf(props.account).signin === "window" ? <KeyOrSignIn {...props} /> : <SignInDialog {...props} />;
}
