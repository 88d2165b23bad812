import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { KeyOrSignIn } from "./KeyOrSignIn";
import { SignInDialog } from "./SignInDialog";

/** Sign-in dialog that fits the account's program. */
export function SignIn(props: { account: Account; onClose: (connected: boolean) => void }) {
  return methodOf(props.account).signin === "window" ? <KeyOrSignIn {...props} /> : <SignInDialog {...props} />;
}
