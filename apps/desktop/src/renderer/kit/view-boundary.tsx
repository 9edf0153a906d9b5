import { Component, type ReactNode } from 'react';
import { sentenceOf } from '../lib/sentence.ts';
import { Button } from './button.tsx';
import { Notice } from './panels.tsx';

interface ViewBoundaryProps {
  /** In a bar, where there is only room for a few words. */
  inBar?: boolean;
  /** What else helps. */
  help?: ReactNode;
  children: ReactNode;
}

/** Keeps an error in drawing within the view that has it, and tells it there. */
export class ViewBoundary extends Component<ViewBoundaryProps, { failure: string | null }> {
  override state = { failure: null };

  static getDerivedStateFromError(error: unknown) {
    return { failure: sentenceOf(error) };
  }

  override render() {
    const { failure } = this.state;
    if (failure === null) return this.props.children;
    const tryAgain = () => this.setState({ failure: null });
    if (this.props.inBar) {
      return (
        <Button size="sm" variant="ghost" icon="alert-triangle" title={failure} onClick={tryAgain}>
          Not shown. Try again
        </Button>
      );
    }
    return (
      <Notice
        role="alert"
        tone="error"
        title="This could not be drawn"
        action={
          <>
            {this.props.help}
            <Button onClick={tryAgain}>Try again</Button>
          </>
        }
      >
        {failure}
      </Notice>
    );
  }
}
