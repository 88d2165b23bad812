import { Component, type ReactNode } from "react";
import { Problem } from "../components/Page";
import css from "./Frame.module.css";

/** Error boundary that shows an error in place of its children, so that the rest of the window keeps working. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { problem?: unknown }> {
  override state: { problem?: unknown } = {};
  static getDerivedStateFromError = (problem: unknown) => ({ problem });
  override render() {
    if (this.state.problem === undefined) return this.props.children;
    return (
      <div className={css.fault}>
        <Problem problem={this.state.problem} onRetry={() => this.setState({ problem: undefined })} />
      </div>
    );
  }
}
