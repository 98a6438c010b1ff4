import type { AnnotationStep } from './annotation-model';
import styles from './Stepper.module.css';

/** How far a piece of work has come; the hint of the step that matters now stands below. */
export function Stepper({ steps }: { steps: readonly AnnotationStep[] }) {
  const { hint } = steps.find((step) => step.hint && step.state !== 'done' && step.state !== 'pending') ?? {};
  return (
    <div>
      <ol className={styles.steps}>
        {steps.map(({ label, state, hint: tip }) => (
          <li key={label} data-state={state} title={tip ?? label}>
            {label}
          </li>
        ))}
      </ol>
      {hint && <p className={styles.hint}>{hint}</p>}
    </div>
  );
}
