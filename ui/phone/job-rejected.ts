/** The desktop refuses a job, and says why on the phone. Any other failure lets the assistant try with the phone's own words. */
export class JobRejected extends Error {
  override readonly name = 'JobRejected';
}
