import { IconCheck } from './icons';
import styles from './StepBar.module.css';

interface StepBarProps {
  /** Accessible name of the row. */
  label: string;
  steps: readonly { readonly label: string; readonly title?: string; readonly disabled?: boolean }[];
  /** Index of the current step; those before it are done. */
  current: number;
  onPick: (index: number) => void;
}

/** The steps of a longer piece of work, for the sub-header of a drawer. */
export const StepBar = ({ label, steps, current, onPick }: StepBarProps) => (
  <nav aria-label={label}>
    <ol className={styles.steps}>
      {steps.map((step, at) => (
        <li key={step.label}>
          <button
            type="button"
            className={styles.step}
            data-done={at < current || undefined}
            aria-current={at === current ? 'step' : undefined}
            title={step.title ?? step.label}
            disabled={step.disabled}
            onClick={() => onPick(at)}
          >
            <span className={styles.number}>{at < current ? <IconCheck size={12} /> : at + 1}</span>
            <span className={styles.label}>{step.label}</span>
          </button>
        </li>
      ))}
    </ol>
  </nav>
);
